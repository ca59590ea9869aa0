import { foldedRanges, foldEffect } from '@codemirror/language'
import { markdown } from '@codemirror/lang-markdown'
import { Compartment, EditorState, type Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { foldRangeAt } from './fold-ranges.ts'
import { foldingExtension, type FoldOptions } from './folding.ts'

const text = '---\n# no: 1\n---\n# A\n\na\n\n### B\nb\n## C\n- one\n  - two\n- three\n\n# D\n# E\nend'

const foldsOf = (doc: Text) =>
  Array.from({ length: doc.lines }, (_, index) => doc.line(index + 1)).flatMap((line) => {
    const range = foldRangeAt(doc, line.from)
    return range ? [[line.text, range.kind, doc.lineAt(range.to).text]] : []
  })

test('sections fold up to the next of their level, items with what belongs to them', () => {
  expect(foldsOf(EditorState.create({ doc: text }).doc)).toEqual([
    ['# A', 'heading', '- three'],
    ['### B', 'heading', 'b'],
    ['## C', 'heading', '- three'],
    ['- one', 'indent', '  - two'],
    ['# E', 'heading', 'end'],
  ])
})

test('a kind that is switched off opens and stays open', () => {
  const options = new Compartment()
  let state = EditorState.create({ doc: text, extensions: [markdown(), options.of(foldingExtension({}))] })
  const folded = () => {
    const lines: string[] = []
    foldedRanges(state).between(0, state.doc.length, (from) => void lines.push(state.doc.lineAt(from).text))
    return lines
  }
  const fold = (line: string) => {
    const { from, to } = foldRangeAt(state.doc, text.indexOf(line))!
    state = state.update({ effects: foldEffect.of({ from, to }) }).state
  }
  const choose = (chosen: FoldOptions) =>
    (state = state.update({ effects: options.reconfigure(foldingExtension(chosen)) }).state)
  fold('### B')
  fold('- one')
  expect(folded()).toEqual(['### B', '- one'])
  choose({ foldHeading: false })
  expect(folded()).toEqual(['- one'])
  fold('# E')
  expect(folded()).toEqual(['- one'])
})
