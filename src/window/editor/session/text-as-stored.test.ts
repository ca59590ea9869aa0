import { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { lineEnds } from '../extensions/note-extensions.ts'
import { changeBetween } from './change-between.ts'

test('a note goes back to the disk with the line ends it came with', () => {
  const texts = ['a\nb\n', 'a\r\nb\r\n', 'a\r\nb\nc\r\n', 'a\rb', '', '\r\n']
  const edited = texts.map((text) => {
    const state = EditorState.create({ doc: text, extensions: lineEnds(text) })
    return state.update({ changes: { from: 0, insert: 'x' } }).state.sliceDoc()
  })
  expect(edited).toEqual(texts.map((text) => `x${text}`))
})

test('only what differs is replaced, also in repeated text', () => {
  const pairs = [['aaa', 'aaaa'], ['aaaa', 'aa'], ['one two', 'one 2 two'], ['same', 'same'], ['', 'new']] as const
  const changed = pairs.map(([old, next]) => {
    const { from, to, insert } = changeBetween(old, next)
    return [old.slice(0, from) + insert + old.slice(to), to - from + insert.length]
  })
  expect(changed).toEqual([['aaaa', 1], ['aa', 2], ['one 2 two', 2], ['same', 0], ['new', 3]])
})
