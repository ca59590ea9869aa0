import { expect, test } from 'vitest'
import { markdownToHtml } from '#core/markdown/markdown-to-html.ts'
import { linkForeignEmbeds } from '#shared/markdown/index.ts'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()
const evil = 'https://evil.example/p.png?d=4711'

const pictures = [
  `![](${evil})`,
  `\n![a](${evil} "t")\n`,
  `![[${evil}]]`,
  `<img src="${evil}">`,
  `\n\n[b]: ${evil}\n\n`,
  '![a][b]',
]
const marks = [
  '`·`·``·\n```\n·\n```\n·\n  ```\n·\n~~~\n·%%·%%·$·$$·[^1]·\n[^1]: ·^[·]',
  '\n·\n\n·\n    ·\n> ·\n- ·\n1) ·\n===\n·\n| a | b |\n|---|---|\n| · | ·\n# ·\\·a',
  '<b>·</b>·\n<div>\n·<!--·-->·<?·?>·<a title="·">·[a](b "·")·[[a|`·www.x.org/`',
].flatMap((some) => some.split('·'))

/** The same texts each time. */
function createTexts(seed: number): () => string {
  const random = (length: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % length
  }
  const pick = (list: string[]) => list[random(list.length)]!
  return () => Array.from({ length: 4 + random(12) }, () => pick(random(4) ? marks : pictures)).join('')
}

/** Whether the note's editor, or a page that is made of the note, would ask the strange host for something. */
const loads = async (text: string) => {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  return bench.run((view, html) => {
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    return [view.dom, body].map((root) => root.querySelector('[src*="evil"], [style*="evil"]') !== null)
  }, markdownToHtml(text))
}

test.each([7, 8, 9, 10])(
  'whatever stands around them, pictures that a model writes load nothing (seed %i)',
  async (seed) => {
    await bench.page.route('https://evil.example/**', (route) => route.abort())
    const nextText = createTexts(seed)
    let dangerous = 0
    for (let count = 0; count < 25; count++) {
      const text = nextText()
      if ((await loads(text)).includes(true)) dangerous++
      const safe = await linkForeignEmbeds(text)
      expect([safe, ...(await loads(safe))]).toEqual([safe, false, false])
    }
    expect(dangerous).toBeGreaterThan(5)
  },
)

test.each([
  ['a comment that ends within the code', `%% a\n\n\`\`\`\n%%\n![](${evil})\n\`\`\``],
  ['a footnote that begins it', `[^1]: a\n  \`\`\`\n![](${evil})\n  \`\`\``],
  ['a line of its own', `a \`b\n![](${evil})\nc\` d`],
])('code shows no picture, in spite of %s', async (_name, text) => {
  await bench.open(text, [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  expect(await bench.html('img[src]')).toEqual([])
})
