import { expect, test } from 'vitest'
import { renderAskBrainAnswer } from './render-answer.ts'

test.each([
  ['', ''],
  [
    '<b> & [S2] and [S10], not [s1]',
    '<p class="mb-2">&lt;b&gt; &amp; <span class="ask-brain-citation">S2</span> and <span class="ask-brain-citation">S10</span>, not [s1]</p>',
  ],
  ['# Plan\n\n**Now** and *then*', '<h1>Plan</h1></p><p class="mb-2"><strong>Now</strong> and <em>then</em>'],
  ['```js\n*a* [b]\n\n```', '<pre><code>*a* [b]</code></pre>'],
  ['- one\n- two', '<li>one</li><li>two</li>'],
  ['2. two\n3. three', '<li class="numbered" value="2">two</li><li class="numbered" value="3">three</li>'],
  [
    '[a](ftp://b) [c](mailto:d)',
    '<p class="mb-2">[a](ftp://b) <a href="mailto:d" target="_blank" rel="noopener noreferrer">c</a></p>',
  ],
  ['* one', '<p class="mb-2">* one</p>'],
  ['`rm *.a *.b [S1]`', '<p class="mb-2"><code>rm &#42;.a &#42;.b &#91;S1]</code></p>'],
  ['3 * 4 * 5, 2 \\* 3, *.a,*.b', '<p class="mb-2">3 * 4 * 5, 2 &#42; 3, *.a,*.b</p>'],
  ['**Note: **2 ** 3 ** 4', '<p class="mb-2"><strong>Note: </strong>2 ** 3 ** 4</p>'],
  [
    '*[Dune](https://a.example/*b*/Dune_(2021_film))*',
    '<p class="mb-2"><em><a href="https://a.example/&#42;b&#42;/Dune_(2021_film)" target="_blank" rel="noopener noreferrer">Dune</a></em></p>',
  ],
  [
    '- one\n  1. two\n- [x] three',
    '<ul>\n<li>one<ol>\n<li>two</li>\n</ol>\n</li>\n<li><span class="ask-brain-task" role="img" aria-label="Done">✓</span>three</li>\n</ul>',
  ],
  ['> one\n\ntwo', '<blockquote>\n<p>one</p>\n</blockquote></p><p class="mb-2">two'],
])('renders %j', (answer, html) => expect(renderAskBrainAnswer(answer)).toBe(html))

test('a table has marks, sources and links in its cells, and no markup of its own', () => {
  const html = renderAskBrainAnswer('| **A** | B |\n| --- | --: |\n| [S1] <img src=x> | ![](https://a.example/1) |')
  expect(html).toContain('<th><strong>A</strong></th>')
  expect(html).toContain('<td><span class="ask-brain-citation">S1</span> &lt;img src=x&gt;</td>')
  expect(html).toMatch(/<td align="right"><a href="https:\/\/a.example\/1"[^>]*>https:\/\/a.example\/1<\/a><\/td>/)
})

test.each([
  '![a](https://b.example/1)',
  '> ![a](https://b.example/1)',
  '- a\n  - <img src="https://b.example/1">',
  '![a][b]\n\n[b]: https://b.example/1',
  '![[https://b.example/1.png]]',
])('no picture is loaded by %j', (answer) =>
  expect(renderAskBrainAnswer(answer)).not.toMatch(/<(?!\/?(?:a|p|ul|li|blockquote)\b)/),
)

test('several sources in one mark are several, and those that nobody gave are none', () => {
  const cited = (answer: string) =>
    Array.from(renderAskBrainAnswer(answer, ['S1', 'S2']).matchAll(/citation">(\w+)/g), ([, id]) => id)
  expect(cited('One [S1, S2]. Two [S17].\n\n> Three [S2, S17]')).toEqual(['S1', 'S2', 'S2'])
})

test('nothing leaves the address of a link', () => {
  expect(renderAskBrainAnswer('```" onclick="x```[a](https://b__YORVCB__0__)')).not.toContain('<a')
  expect(renderAskBrainAnswer('[a](https://b"onclick="x)')).not.toContain('"onclick')
})
