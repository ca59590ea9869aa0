import { afterAll, beforeAll, expect, test } from 'vitest'
import { isMarkedSecret } from './secret-mark.ts'
import { openXDisplay, type XDisplay } from './x-display.ts'

let display: XDisplay
let other: XDisplay

beforeAll(async () => {
  ;[display, other] = await Promise.all([openXDisplay(), openXDisplay()])
})
afterAll(() => {
  display?.close()
  other?.close()
})

/** Another program copies a text that is offered in these forms. */
async function copyAs(...targets: number[]) {
  const { X, root, atoms } = other
  const owner = X.AllocID()
  X.CreateWindow(owner, root, -10, -10, 1, 1, 0, 0, 0, 0, {})
  const stop = other.on(({ name, requestor = 0, target = 0, property = 0, selection = 0, time = 0 }) => {
    if (name !== 'SelectionRequest') return
    X.ChangeProperty(0, requestor, property, atoms.ATOM, 32, targets, () => {})
    X.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', time, requestor, selection, target, property })
  })
  X.SetSelectionOwner(owner, atoms.CLIPBOARD)
  await new Promise((resolve) => X.GetSelectionOwner(atoms.CLIPBOARD, resolve))
  return stop
}

test('what a password manager copies is known by its mark', async () => {
  const { atoms } = other
  expect(await isMarkedSecret(display)).toBe(false)
  for (const [targets, expected] of [
    [[atoms.TARGETS, atoms.UTF8_STRING], false],
    [[atoms.TARGETS, atoms.UTF8_STRING, atoms['x-kde-passwordManagerHint']], true],
  ] as const) {
    const stop = await copyAs(...targets)
    expect(await isMarkedSecret(display)).toBe(expected)
    stop()
  }
})
