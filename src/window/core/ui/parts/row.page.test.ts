import { expect, test } from 'vitest'
import { screenBench } from '#tests/screen-bench/index.ts'

const bench = screenBench()

test.each(['ltr', 'rtl'])(
  'long names in any script lose their end, and all stand on one side: %s',
  async (direction) => {
    await bench.show('core/ui/parts/row.fixture.tsx')
    const { page } = bench
    await page.getByText('Short').waitFor()
    await page.evaluate((value) => (document.documentElement.dir = value), direction)
    const names = await page.locator('.cut').evaluateAll(
      (cuts, isLeft) =>
        cuts.map((cut) => {
          const text = cut.firstChild as Text
          const box = cut.getBoundingClientRect()
          const place = (from: number, to: number) => {
            const range = document.createRange()
            range.setStart(text, from)
            range.setEnd(text, to)
            return range.getBoundingClientRect()
          }
          const isSeen = ({ left, right }: DOMRect) => left > box.left - 1 && right < box.right + 1
          const [first, last, whole] = [place(0, 1), place(text.length - 1, text.length), place(0, text.length)]
          const gap = isLeft ? whole.left - box.left : box.right - whole.right
          return [isSeen(first), isSeen(last), isSeen(last) ? Math.round(gap) : 0]
        }),
      direction === 'ltr',
    )
    expect(names).toEqual([...Array.from({ length: 3 }, () => [true, false, 0]), [true, true, 0], [true, true, 0]])
  },
)
