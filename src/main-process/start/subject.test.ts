import { expect, test, vi } from 'vitest'
import { runSteps } from './subject.ts'

test('neither a step that fails nor one that never ends keeps the program from quitting', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const last = vi.fn<() => void>()
  const fail = () => Promise.reject(new Error('No such bus'))
  await runSteps([{ fails: fail, hangs: () => new Promise(() => {}) }, { last }], 10)
  expect(last).toHaveBeenCalledOnce()
  expect(logged.mock.calls.map(([line]) => line)).toEqual([
    '[Main] The step "fails" failed:',
    '[Main] The step "hangs" failed:',
  ])
})
