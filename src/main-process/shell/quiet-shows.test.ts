import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { fakeDesktop } from '#desktop/fake/index.ts'
import type { Page, RequestHandlers } from '../channels/types.ts'
import { withQuietShows } from './quiet-shows.ts'

test('notices wait until no page shows slides any more, however its show ends', async () => {
  const desktop = fakeDesktop()
  let present!: RequestHandlers['set-presenting']
  const { notify } = withQuietShows(desktop, { handle: (_name, handler) => void (present = handler as typeof present) })
  const leave = new Map<Page, () => void>()
  const openPage = () => {
    const page = { alive: true, onGone: (gone: () => void) => (leave.set(page, gone), () => {}) } as unknown as Page
    return page
  }
  const [first, second] = [openPage(), openPage()]
  void present(first, true)
  void present(second, true)
  const shown = [notify({ title: 'Talk to HR', body: '' }), notify({ title: 'Pay the rent', body: '' })]
  leave.get(first)!()
  await setImmediate()
  expect(desktop.notifications).toEqual([])
  void present(second, false)
  expect(await Promise.all(shown)).toEqual([true, true])
  void present({ alive: false } as Page, true)
  await notify({ title: 'Water the plants', body: '' })
  expect(desktop.notifications.map(({ title }) => title)).toEqual(['Talk to HR', 'Pay the rent', 'Water the plants'])
})
