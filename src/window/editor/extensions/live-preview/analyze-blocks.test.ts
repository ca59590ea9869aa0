import { EditorState } from '@codemirror/state'
import { describe, expect, test } from 'vitest'
import { syntaxTreeField } from '#editor/dialect/index.ts'
import { analyzeBlocks, findCodeBlockForRange } from './analyze-blocks.ts'

const docOf = (text: string) => EditorState.create({ doc: text }).doc

describe('callouts', () => {
  test('end with a smaller depth or the next one beside them', () => {
    const text = 'x\n> [!tip]+ A\n> a\n> > [!BUG] B\n> > b\n> c\n> [!x]\n> d\nlazy\n> e\n\n> ```\n> [!no]\n> ```'
    expect(
      analyzeBlocks(docOf(text)).callouts.map(({ type, depth, fold, title, from, to }) => [
        type,
        depth,
        fold,
        title,
        text.slice(from, to),
      ]),
    ).toEqual([
      ['tip', 1, '+', 'A', '> [!tip]+ A\n> a\n> > [!BUG] B\n> > b\n> c'],
      ['bug', 2, null, 'B', '> > [!BUG] B\n> > b'],
      ['x', 1, null, '', '> [!x]\n> d'],
    ])
  })

  test('keep their places when something above them changes', () => {
    let state = EditorState.create({ doc: 'a\n\n> [!tip] T\n> b\n\n```js\nx\n```', extensions: syntaxTreeField })
    analyzeBlocks(state.doc)
    state = state.update({ changes: { from: 0, insert: 'new\n\n' } }).state
    const { callouts, codeBlocks } = analyzeBlocks(state.doc)
    expect([callouts[0]!.from, callouts[0]!.to, codeBlocks[0]!.openFrom, codeBlocks[0]!.code]).toEqual([8, 22, 24, 'x'])
  })
})

describe('code blocks', () => {
  test('give their code without what indents the fence', () => {
    const text = '  ```js\n    a\n  b\n c\n  ```\n\n> ```\n> d\n> ```\n\n~~~\nopen'
    const { codeBlocks } = analyzeBlocks(docOf(text))
    expect(codeBlocks.map(({ code, closed }) => [code, closed])).toEqual([
      ['  a\nb\nc', true],
      ['d', true],
      ['open', false],
    ])
  })

  test('are worked in by whoever starts in them or reaches into them', () => {
    const { codeBlocks } = analyzeBlocks(docOf('ab\n```\nx\n```\nc\n\n```\ny\n```'))
    const at = (from: number, to = from) =>
      findCodeBlockForRange(codeBlocks, { from, to, empty: from === to })?.code ?? null
    expect([at(1), at(1, 4), at(3), at(12), at(13), at(13, 20), at(0, 30)]).toEqual([
      null,
      'x',
      'x',
      'x',
      null,
      'y',
      'x',
    ])
  })
})
