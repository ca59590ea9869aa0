import { expect, test } from 'vitest'
import { watchScrolling } from './chrome-auto-hide.ts'

test('only quick scrolling counts, by the first offset of each frame', () => {
  const turns: boolean[] = []
  const frames: (() => void)[] = []
  const scroll = watchScrolling(
    (isDown) => turns.push(isDown),
    (work) => frames.push(work),
  )
  const frame = (...offsets: number[]) => {
    for (const scrollTop of offsets) scroll({ target: { scrollTop } })
    for (const work of frames.splice(0)) work()
  }
  scroll({ target: {} })
  expect(frames).toEqual([])
  for (let offset = 5; offset <= 100; offset += 5) frame(offset)
  expect(turns).toEqual([])
  frame(120, 0)
  frame(112)
  frame(100)
  expect(turns).toEqual([true, false])
})
