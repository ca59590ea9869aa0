import { expect, test } from 'vitest'
import { StoredText } from './stored-text.ts'
import { changeBetween } from './text-changes.ts'

test('a note goes back to the disk with the line ends it came with', () => {
  const edits: [stored: string, edit: (text: string) => string, written: string][] = [
    ['a\nb\n', (text) => `x${text}`, 'xa\nb\n'],
    ['a\r\nb\r\n', (text) => `${text}c\n`, 'a\r\nb\r\nc\r\n'],
    ['a\rb', (text) => `${text}\nc`, 'a\rb\rc'],
    ['', () => 'a\nb', 'a\nb'],
    ['a\nb\r\nc\rd\n', (text) => text.replace('c', 'c\nnew'), 'a\nb\r\nc\rnew\rd\n'],
    ['a\nb\r\nc\rd\n', (text) => text.replace('b\nc\n', ''), 'a\nd\n'],
    ['a\r\n\n\r\nb\nc', (text) => text.replace('a', 'x').replace('c', 'y\nz'), 'x\r\n\n\r\nb\ny\nz'],
    ['\uFEFFa\r\nb', (text) => `---\n${text}`, '\uFEFF---\r\na\r\nb'],
    ['\uFEFFa', (text) => `x${text}`, '\uFEFFxa'],
  ]
  expect(
    edits.map(([stored, edit]) => {
      const note = new StoredText(stored)
      return [note.withText(note.text), note.withText(edit(note.text))]
    }),
  ).toEqual(edits.map(([stored, , written]) => [stored, written]))
})

test('only what differs is replaced, also in repeated text', () => {
  const pairs = [
    ['aaa', 'aaaa'],
    ['aaaa', 'aa'],
    ['one two', 'one 2 two'],
    ['same', 'same'],
    ['', 'new'],
  ] as const
  const changed = pairs.map(([old, next]) => {
    const { from, to, insert } = changeBetween(old, next)
    return [old.slice(0, from) + insert + old.slice(to), to - from + insert.length]
  })
  expect(changed).toEqual([
    ['aaaa', 1],
    ['aa', 2],
    ['one 2 two', 2],
    ['same', 0],
    ['new', 3],
  ])
})
