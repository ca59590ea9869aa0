import { expect, test, vi } from 'vitest'
import { getSlideRenderer } from './slide-renderer.ts'

// Tests outside of a page get style sheets without content.
vi.mock('./slide-theme.css?raw', () => ({ default: '/* @theme test */' }))

test.each([
  ['$x*y*z$ \\* *a* $5 *and* $6', '<p>$x*y*z$ * <em>a</em> $5 <em>and</em> $6</p>'],
  [
    'So $$\na\n$$\n*b*\n$$\nc\n\n- d\n$$\n- e',
    '<p>So $$<br />\na<br />\n$$<br />\n<em>b</em></p>\n<p>$$<br />\nc<br />\n<br />\n- d<br />\n$$</p>\n<ul>\n<li>e</li>\n</ul>',
  ],
  ['- a\n  $$\n  - :+1: \\\\\n  $$', '<ul>\n<li>a\n<p>$$<br />\n- :+1: \\\\<br />\n$$</p>\n</li>\n</ul>'],
  ['> a\n$$\n---\n$$', '<blockquote>\n<p>a</p>\n</blockquote>\n<p>$$<br />\n---<br />\n$$</p>'],
])('%j keeps its formulas on a slide', (text, html) =>
  expect(getSlideRenderer().render(text, { notePath: null }).html).toContain(`\n${html}\n</section>`),
)

test.each([
  ['- a\n- b\nc\nd', '<ul>\n<li>a</li>\n<li>b</li>\n</ul>\n<p>c<br />\nd</p>'],
  ['1. a\n   - b\n   c\nd', '<ol>\n<li>a\n<ul>\n<li>b</li>\n</ul>\nc</li>\n</ol>\n<p>d</p>'],
  ['- > a\n  > b', '<ul>\n<li>\n<blockquote>\n<p>a<br />\nb</p>\n</blockquote>\n</li>\n</ul>'],
  ['> a\n> b\nc', '<blockquote>\n<p>a<br />\nb</p>\n</blockquote>\n<p>c</p>'],
  ['> - a\n> b', '<blockquote>\n<ul>\n<li>a</li>\n</ul>\n<p>b</p>\n</blockquote>'],
  ['- a\nb\n---\nc', '<ul>\n<li>a</li>\n</ul>\n<p>b</p>'],
  ['a\nb\n===', '<h1>a<br />\nb</h1>'],
])('in %j, a line right below a list or a quote is a paragraph of its own', (text, html) =>
  expect(getSlideRenderer().render(text, { notePath: null }).html).toContain(`\n${html}\n</section>`),
)
