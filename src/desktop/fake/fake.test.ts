import { expect, test } from 'vitest'
import { fakeDesktop, type FakeWindow } from './index.ts'

test('windows tell what happens to them in the order of a real desktop', () => {
  const desktop = fakeDesktop()
  const events: string[] = []
  const open = (path: string, hidden: boolean): FakeWindow => {
    const window = desktop.openWindow({ path, width: 800, height: 600, hidden })
    for (const name of ['show', 'focus', 'blur', 'hide', 'closed', 'ready-to-show'] as const) {
      window.on(name, () => events.push(`${path} ${name}`))
    }
    return window
  }
  const main = open('main', false)
  main.finishLoad()
  main.show()
  const capture = open('capture', true)
  capture.show()
  const remove = capture.on('close', (keep) => {
    keep()
    capture.hide()
  })
  capture.userCloses()
  remove()
  capture.userCloses()
  capture.show()
  expect(events).toEqual([
    'main ready-to-show',
    'main focus',
    'capture show',
    'main blur',
    'capture focus',
    'capture blur',
    'capture hide',
    'capture closed',
  ])
  expect(desktop.windows).toEqual([main])
})

test('the user answers dialogs in advance, and what is missing is missing', async () => {
  const desktop = fakeDesktop()
  desktop.answer('/vault', 1)
  const question = { title: '', message: '', buttons: ['Keep', 'Delete'], cancelId: 0 }
  expect([
    await desktop.dialogs.chooseFolder({ title: '' }),
    await desktop.dialogs.ask(question),
    await desktop.dialogs.ask(question),
    await desktop.dialogs.chooseFolder({ title: '' }),
  ]).toEqual(['/vault', 1, 0, null])

  const sealed = desktop.keystore.seal('secret')
  expect(desktop.keystore.unseal(sealed)).toBe('secret')
  desktop.changeKey()
  expect(() => desktop.keystore.unseal(sealed)).toThrow()
  desktop.has.keystore = false
  expect(() => desktop.keystore.seal('secret')).toThrow('not available')

  const seen: boolean[] = []
  desktop.setTray(false)
  const options = { icon: '', tooltip: 'Yorv', menu: [], click: () => {} }
  expect(await desktop.createTray(options, (present) => seen.push(present))).toBe(null)
  desktop.setTray(true)
  expect(seen).toEqual([true])
})
