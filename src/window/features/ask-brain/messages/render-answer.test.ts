import { expect, test } from 'vitest'
import { renderAnswer } from './render-answer.ts'

const cited = (id: string) => `<span class="ask-brain-citation">${id}</span>`

test.each([
  ['', []],
  [
    '<b> & [S2] and [S10, S3], not [s1]',
    [`<p>&lt;b&gt; &amp; ${cited('S2')} and ${cited('S10')}${cited('S3')}, not [s1]</p>`],
  ],
  ['# Plan\n\n**Now** and *then*\nor', ['<h1>Plan</h1>', '<p><strong>Now</strong> and <em>then</em><br>or</p>']],
  [
    'a\n\n```js\n*a* [S1]\n\nb\n```\nc',
    ['<p>a</p>', '<pre><code class="language-js">*a* [S1]\n\nb\n</code></pre>', '<p>c</p>'],
  ],
  // The end of the code has not arrived yet.
  ['```\nb\n\nc', ['<pre><code>b\n\nc\n</code></pre>']],
  ['2. May\n7. June\nb', ['<ol start="2">\n<li value="2">May</li>\n<li value="7">June</li>\n</ol>', '<p>b</p>']],
  // This could become a list.
  ['one\n-', ['<p>one<br>-</p>']],
  ['- [x] one', [`<ul>\n<li><span class="ask-brain-task" role="img" aria-label="Done">✓</span>one</li>\n</ul>`]],
  ['[a](ftp://b) [c](mailto:d)', ['<p>[a](ftp://b) <a href="mailto:d">c</a></p>']],
  ['[S1]: Plan', [`<p>${cited('S1')}: Plan</p>`]],
  ['3 * 4 * 5, 2 \\* 3, *.a,*.b', ['<p>3 * 4 * 5, 2 * 3, *.a,*.b</p>']],
  ['**Note: **2 ** 3 ** 4, **注意：**请', ['<p><strong>Note: </strong>2 ** 3 ** 4, <strong>注意：</strong>请</p>']],
])('renders %j', (answer, blocks) => expect(renderAnswer(answer)).toEqual(blocks))

test('a table has marks, sources and links in its cells, and no markup of its own', () => {
  const [html] = renderAnswer('| **A** | B |\n| --- | --: |\n| [S1] <img src=x> | ![](https://a.example/1) |')
  expect(html).toContain('<th><strong>A</strong></th>')
  expect(html).toContain(`<td>${cited('S1')} &lt;img src=x&gt;</td>`)
  expect(html).toContain('<td align="right"><a href="https://a.example/1">https://a.example/1</a></td>')
})

test.each([
  '![a](https://b.example/1)',
  '> ![a](https://b.example/1)',
  '- a\n  - <img src="https://b.example/1">',
  '<img src="https://b.example/1">',
  '![a][b]\n\n[b]: https://b.example/1',
  '![[https://b.example/1.png]]',
])('no picture is loaded by %j', (answer) =>
  expect(renderAnswer(answer).join('')).not.toMatch(/<(?!\/?(?:a|p|ul|li|blockquote)\b)/),
)

test('sources that nobody gave are none', () => {
  const html = renderAnswer('One [S1, S2]. Two [S17].\n\n> Three [S2, S17]', ['S1', 'S2']).join('')
  expect(Array.from(html.matchAll(/citation">(\w+)/g), ([, id]) => id)).toEqual(['S1', 'S2', 'S2'])
})

test('nothing leaves the address of a link', () => {
  expect(renderAnswer('[a](https://b"onclick="x)').join('')).not.toContain('"onclick')
})
