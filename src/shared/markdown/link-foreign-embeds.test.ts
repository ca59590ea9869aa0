import { expect, test } from 'vitest'
import { linkForeignEmbeds } from './link-foreign-embeds.ts'

const evil = 'https://evil.example/p.png?d=4711'

test.each([
  ['a picture', `Done. ![](${evil})`, `Done. <${evil}>`],
  ['a picture with words', `![The boat](${evil} "x")`, `[The boat](${evil} "x")`],
  ['many marks', `Wow!!![a](${evil})`, `Wow[a](${evil})`],
  ['an address without scheme', '![](//evil.example/4711)', '<//evil.example/4711>'],
  ['an address with entities', '![a](&#104;ttps://evil.example/4711)', '[a](&#104;ttps://evil.example/4711)'],
  ['a picture in a link', `[![a](${evil})](https://b.example)`, `[[a](${evil})](https://b.example)`],
  ['a picture in a quote in a list', `- x\n  > ![a](${evil})`, `- x\n  > [a](${evil})`],
  ['a picture in a table', `|a|\n|-|\n|![a](${evil})|`, `|a|\n|-|\n|[a](${evil})|`],
  ['a reference', `![a][b]\n\n[b]: ${evil}\n`, `[a][b]\n\nb: <${evil}>\n`],
  ['a definition for another picture', `[logo]: ${evil}\n\nText`, `logo: <${evil}>\n\nText`],
  ['a reference to elsewhere', '![a][b]', '[a][b]'],
  ['an embed', `![[${evil}|300]]`, `<${evil}>`],
  ['a tag', `See <img alt="a>b" src="${evil}"> there`, `See ${evil} there`],
  ['a tag over lines', `<img\nsrc='${evil}'\n>`, `&lt;img\nsrc='${evil}'\n>`],
  ['a tag without an end', `Text <img src="${evil}`, `Text &lt;img src="${evil}`],
  ['a frame', `<iframe src="https://codepen.io/x?d=1"></iframe>`, 'https://codepen.io/x?d=1</iframe>'],
  ['a style', `<p style="background:url(${evil})">x</p>`, `${evil}x</p>`],
  ['a style with escapes', '<p style="background:u\\72l(x)">x</p>', '&lt;p style="background:u\\72l(x)">x</p>'],
  [
    'the background of a slide',
    `<!-- backgroundImage: url(${evil}) -->\n\nx`,
    `&lt;!-- backgroundImage: url(${evil}) -->\n\nx`,
  ],
  [
    'a style for slides',
    `---\nstyle: "p { background: url(${evil}) }"\n---\n`,
    `---\nstyle: "p { background: url (${evil}) }"\n---\n`,
  ],
  [
    'a hidden style',
    `---\nstyle: "p { background: url\\x28\n\n${evil}) }"\n---\n`,
    `---\nstyle: "p { background: url \\x28\n\n${evil}) }"\n---\n`,
  ],
  ['what follows code', `\`\`\`\n${'x'}\n\`\`\`\n![a](${evil})`, `\`\`\`\nx\n\`\`\`\n[a](${evil})`],
  ['a line in code of several lines', `a \`b\n![](${evil})\nc\` d`, `a \`b\n[](${evil})\nc\` d`],
  ['a line in the title of a link', `[a](b "\n![c](${evil})\n")`, `[a](b "\n[c](${evil})\n")`],
  ['a line in an instruction', `<?\n![c](${evil})\n?>`, `<?\n[c](${evil})\n?>`],
  ['code in which a comment ends', `%% a \`%% ![c](${evil})\``, `%% a \`%% [c](${evil})\``],
  ['code behind a backtick in a link', `[[a\`]] \`![c](${evil})\``, `[[a\`]] \`[c](${evil})\``],
  ['a tag that only browsers know', `<img src=${evil} "x>`, `&lt;img src=${evil} "x>`],
  ['code that a list ends', `- x\n  \`\`\`\n![a](${evil})`, `- x\n  \`\`\`\n[a](${evil})`],
])('%s loads nothing', async (_name, text, expected) => {
  expect(await linkForeignEmbeds(text)).toBe(expected)
})

test.each([
  `# Plan\n\nCall [Ann](${evil}), a < b, *now*!`,
  '![boat](Images/boat.png) ![[boat.png|300]] ![](yorv-asset://vault/boat.png)',
  `\`![](${evil})\`\n\n\`\`\`html\n<img src="${evil}">\n\`\`\`\n\n- x\n  \`\`\`md\n  ![](${evil})\n  \`\`\`\n`,
  `<span style="color: rgb(1, 2, 3)">red</span> <a href="${evil}">x</a><br>\n<${evil}>`,
  `---\nsource: ${evil}\ntitle: f(${evil})\n---\nText`,
  '- [ ] one\n- [x] two[^1]\n\n[^1]: https://a.example\n',
])('%j stays', async (text) => {
  expect(await linkForeignEmbeds(text)).toBe(text)
})

test('what is code stays, even if the same stands outside of it', async () => {
  expect(await linkForeignEmbeds(`![a](${evil}) \`![a](${evil})\``)).toBe(`[a](${evil}) \`![a](${evil})\``)
})

test('pictures that the given text showed stay, but not those that it kept in code', async () => {
  const given = `![a](${evil}) ![x][b] <img src="https://c.example/1">\n\n\`![](https://c.example/2)\``
  const text = `![b](${evil}) ![x][b] ![](https://c.example/1) ![c](https://c.example/2)`
  expect(await linkForeignEmbeds(text, given)).toBe(text.replace('![c', '[c'))
})

test('a text that ends the code in which it will stand is read so', async () => {
  const before = 'Some code:\n```\n'
  const text = `x\n\`\`\`\n![a](${evil})\n\`\`\`\n`
  expect(await linkForeignEmbeds(text, `${before}y`, before)).toBe(text.replace('![a', '[a'))
})

test('a picture in thousands of quotes loads nothing either', async () => {
  expect(await linkForeignEmbeds(`${'>'.repeat(20_000)} ![a](${evil})`)).not.toContain('![')
})
