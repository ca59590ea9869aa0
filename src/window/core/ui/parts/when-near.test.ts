import { afterEach, expect, test, vi } from 'vitest'
import { whenNear } from './when-near.ts'

afterEach(() => vi.unstubAllGlobals())

test('a list also grows if the user comes to its end before the page hears that it was out of sight', () => {
  let tell: (changes: unknown[]) => void = () => {}
  class Observer {
    constructor(follow: typeof tell) {
      tell = follow
    }
    observe() {}
  }
  vi.stubGlobal('IntersectionObserver', Observer)
  const grow = vi.fn()
  whenNear(grow)({} as Element)
  tell([{ isIntersecting: false }])
  expect(grow).not.toHaveBeenCalled()
  tell([{ isIntersecting: false }, { isIntersecting: true }])
  expect(grow).toHaveBeenCalledOnce()
})
