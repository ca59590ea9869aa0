import { expect, test } from 'vitest'
import { renderTableCellHtml } from './cell-html.ts'

test.each([
  ['# **a** _b_ ~~c~~ ==🟢d==', '# <strong>a</strong> <em>b</em> <s>c</s> <mark>d</mark>'],
  ['a \\| `x\\|y` \\* &amp; 1 < 2', 'a | <code>x|y</code> * &amp; 1 &lt; 2'],
  [
    '[[Note "1"|*shown*]] [[b]]',
    '<span class="cm-wikilink" data-wikilink-target="Note &quot;1&quot;">*shown*</span> ' +
      '<span class="cm-wikilink" data-wikilink-target="b">b</span>',
  ],
  [
    '[*l*](https://a.b/"x) <https://c.d>',
    '<a href="https://a.b/&quot;x"><em>l</em></a> <a href="https://c.d">https://c.d</a>',
  ],
  ['[l](javascript:alert(1)) <b onclick="x">b</b>', 'l &lt;b onclick="x"&gt;b&lt;/b&gt;'],
  [
    '![[a b.png|80x40]] ![[note]]',
    '<img src="/vault/a b.png" alt="a b.png" width="80" height="40" loading="lazy"> ![[note]]',
  ],
  ['![alt](pic.png) ![x](javascript:1)', '<img src="/vault/pic.png" alt="alt" loading="lazy"> ![x](javascript:1)'],
])('%s', (cell, html) => expect(renderTableCellHtml(cell)).toBe(html))
