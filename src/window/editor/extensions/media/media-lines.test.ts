import { EditorSelection } from '@codemirror/state'
import { expect, test, vi } from 'vitest'
import type { LineContext } from '../live-preview/index.ts'
import { decorateIframeLine, isAllowedIframeSource } from './iframe.ts'
import { decorateYouTubeLine } from './youtube.ts'

test('only web pages of known services are embedded', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const sources = [
    'https://www.youtube.com/embed/x',
    'http://a.b.codepen.io/x',
    'https://notvimeo.com/',
    'https://vimeo.com.evil.org/',
    'javascript://www.youtube.com/%0aalert(1)',
    'file://youtube.com/x',
    '/x',
  ]
  expect(sources.filter(isAllowedIframeSource)).toEqual(sources.slice(0, 2))
})

/** What stands for a line, null when the decorator declines. */
function drawn(decorate: (line: LineContext) => boolean, text: string) {
  const selection = EditorSelection.cursor(0)
  const line = {
    lineStart: 0,
    lineEnd: text.length,
    text,
    selection,
    hasFocus: false,
    previewMode: false,
    decorations: [],
  }
  return decorate(line)
    ? (line.decorations as LineContext['decorations']).map(({ decoration }) => decoration.spec.widget)
    : null
}

test.each([
  ['https://www.youtube.com/watch?v=abcdefghijk&t=1', [{ video: 'abcdefghijk' }]],
  [' https://youtu.be/abcdefghijk ', [{ video: 'abcdefghijk' }]],
  ['https://youtube.com/shorts/abcdefghijk', [{ video: 'abcdefghijk' }]],
  ['https://youtu.be/short', []],
  ['https://m.youtube.com/watch?v=abcdefghijk', null],
  ['https://youtube.com/watch?t=1&v=abcdefghijk', null],
  ['see https://youtu.be/abcdefghijk', null],
])('%s', (line, widgets) => {
  const found = drawn(decorateYouTubeLine, line)
  if (widgets) expect(found).toMatchObject(widgets)
  else expect(found).toBeNull()
})

test('an iframe line gives its address and title', () => {
  expect(drawn(decorateIframeLine, '<IFRAME width=1 SRC=\'https://a.b\' title="T"></iframe>')).toMatchObject([
    { src: 'https://a.b', title: 'T' },
  ])
  expect(drawn(decorateIframeLine, '<iframe data-src="x"></iframe>')).toBeNull()
})
