import { afterAll, beforeAll, expect, test } from 'vitest'
import { leaveCopied } from './leave-copied.ts'
import { openXDisplay, type XDisplay } from './x-display.ts'

let display: XDisplay
let browser: XDisplay
let manager: XDisplay

beforeAll(async () => {
  ;[display, browser, manager] = await Promise.all([openXDisplay(), openXDisplay(), openXDisplay()])
})
afterAll(() => {
  for (const opened of [display, browser, manager]) opened?.close()
})

function createWindow({ X, root }: XDisplay): number {
  const window = X.AllocID()
  X.CreateWindow(window, root, -10, -10, 1, 1, 0, 0, 0, 0, {})
  return window
}

async function own(program: XDisplay, selection: number): Promise<void> {
  program.X.SetSelectionOwner(createWindow(program), selection)
  await new Promise((resolve) => program.X.GetSelectionOwner(selection, resolve))
}

test('the clipboard manager is asked to keep what was copied in the browser, and nothing else', async () => {
  const { X, atoms } = manager
  const shown = createWindow(browser)
  const asked: number[] = []
  manager.on(({ name, requestor = 0, target = 0, property = 0, selection = 0, time = 0 }) => {
    if (name !== 'SelectionRequest') return
    asked.push(target)
    X.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', time, requestor, selection, target, property })
  })
  await own(browser, atoms.CLIPBOARD)
  await leaveCopied(display, [shown])
  await own(manager, atoms.CLIPBOARD_MANAGER)
  await leaveCopied(display, [shown])
  await own(manager, atoms.CLIPBOARD)
  await leaveCopied(display, [shown])
  expect(asked).toEqual([atoms.SAVE_TARGETS])
})
