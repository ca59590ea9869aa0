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
])('renders %j', (answer, html) => expect(renderAskBrainAnswer(answer)).toBe(html))

test('nothing leaves the address of a link', () => {
  expect(renderAskBrainAnswer('```" onclick="x```[a](https://b__YORVCB__0__)')).not.toContain('<a')
  expect(renderAskBrainAnswer('[a](https://b"onclick="x)')).not.toContain('"onclick')
})
