import { expect, test } from 'vitest'
import { normalizeSlideFrontMatter } from './slide-front-matter.ts'

const ours = 'marp: true\ntheme: yorv\npaginate: true'

test.each([
  ['a note without front matter', '# A\n\n---\n\n# B\n', `---\n${ours}\n---\n\n# A\n\n---\n\n# B\n`],
  [
    'only what concerns slides',
    '---\ntitle: A---B\ntheme: gaia\nstyle: |\n  h1 {}\nTheme: x\nclass:\n- lead\n---\nText',
    '---\nmarp: true\npaginate: true\ntheme: gaia\nstyle: |\n  h1 {}\nclass:\n- lead\n---\n\nText',
  ],
  ['front matter further down is text', '\n---\ntheme: gaia\n---\n', `---\n${ours}\n---\n\n\n---\ntheme: gaia\n---\n`],
])('%s', (_what, note, deck) => {
  expect(normalizeSlideFrontMatter(note)).toBe(deck)
})
