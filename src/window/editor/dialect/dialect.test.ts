import { EditorState } from '@codemirror/state'
import type { Tree } from '@lezer/common'
import { describe, expect, test } from 'vitest'
import {
  collectLinkReferences,
  getDocText,
  markdownDialectParser,
  parsedDocument,
  parseImageSizeAlt,
  parseInlineFragment,
  parseMarkdownDocument,
  parseStandaloneImage,
  syntaxTreeField,
  toSyntaxNodeTree,
  type PlainSyntaxNode,
} from './index.ts'

/** "Name:text" of every node of the kinds asked for. */
function found(text: string, kinds: RegExp): string[] {
  const nodes: string[] = []
  markdownDialectParser.parse(text).iterate({
    enter: (node) => void (kinds.test(node.name) && nodes.push(`${node.name}:${text.slice(node.from, node.to)}`)),
  })
  return nodes
}

describe('wikilinks and highlights', () => {
  test.each([
    ['[[Note]]', ['WikiLinkTarget:Note']],
    ['[[Note#Heading|Shown]]', ['WikiLinkTarget:Note#Heading', 'WikiLinkAlias:Shown']],
    ['[[Note|]]', ['WikiLinkTarget:Note', 'WikiLinkAlias:']],
    ['[[a|b|c]]', ['WikiLinkTarget:a', 'WikiLinkAlias:b|c']],
    ['[[]] [[|x]] [[ab', []],
    ['[[ab\ncd]]', []],
    ['![[picture.png]]', ['Image:![[picture.png]]']],
    ['a ==b *c*== d', ['Highlight:==b *c*==']],
    ['a == b == c', []],
  ])('%s', (text, expected) => {
    expect(found(text, /^(WikiLinkTarget|WikiLinkAlias|Highlight|Image)$/)).toEqual(expected)
  })
})

const shape = (nodes: readonly PlainSyntaxNode[]): unknown[] =>
  nodes.map((node) => [node.name, node.from, node.to, shape(node.children)])

test('a fragment is the inside of a paragraph', () => {
  expect(parseInlineFragment('# not a heading')).toEqual([])
  expect(shape(parseInlineFragment('a **b**'))).toEqual([
    [
      'StrongEmphasis',
      2,
      7,
      [
        ['EmphasisMark', 2, 4, []],
        ['EmphasisMark', 5, 7, []],
      ],
    ],
  ])
})

test('the first definition of a label counts, and footnotes are none', () => {
  const text = '[My  Label]: <first>\n[my label]: second\n\n> [quoted]: third\n\n[^1]: note'
  expect([...collectLinkReferences(text, toSyntaxNodeTree(text))]).toEqual([
    ['my label', 'first'],
    ['quoted', 'third'],
  ])
})

test.each([
  ['photo|300', { alt: 'photo', width: 300 }],
  ['a|b|200x100', { alt: 'a|b', width: 200, height: 100 }],
  ['photo|0', { alt: 'photo|0' }],
  ['photo|300x', { alt: 'photo|300x' }],
  [`a|${'9'.repeat(17)}`, { alt: `a|${'9'.repeat(17)}` }],
])('image size in %s', (alt, expected) => expect(parseImageSizeAlt(alt)).toEqual(expected))

test('a line with one image and nothing else', () => {
  const line = '  ![a\\*b](<my pic.png> "T") '
  expect(parseStandaloneImage(line)).toEqual({
    alt: 'a*b',
    url: 'my pic.png',
    title: 'T',
    from: 2,
    to: 27,
    labelFrom: 4,
    labelTo: 8,
  })
  expect(['![a](b) text', '![a](b) ![c](d)', '- ![a](b)', 'text'].map(parseStandaloneImage)).toEqual([
    null,
    null,
    null,
    null,
  ])
})

/** Without the nameless groups that only balance the tree. */
function outline(tree: Tree): string[] {
  const nodes: string[] = []
  tree.iterate({ enter: (node) => void nodes.push(`${node.name} ${node.from}-${node.to}`) })
  return nodes
}

describe('the parse of a document', () => {
  test('after each edit equals a full parse', () => {
    let state = EditorState.create({ doc: '# a\n\nb\n\n- c\n- d\n\n> e\n', extensions: syntaxTreeField })
    for (const [from, to, insert] of [
      [5, 5, '```\n'],
      [0, 1, ''],
      [9, 10, '\n```\n==x==\n'],
      [3, 12, '- [[y]]'],
    ] as const) {
      state = state.update({ changes: { from, to, insert } }).state
      expect(getDocText(state.doc)).toBe(state.doc.toString())
      expect(outline(state.field(syntaxTreeField))).toEqual(outline(markdownDialectParser.parse(state.doc.toString())))
    }
    expect(state.update({ selection: { anchor: 1 } }).state.field(syntaxTreeField)).toBe(state.field(syntaxTreeField))
  })

  test('stays right whatever is typed or deleted', () => {
    const pieces =
      '\n|\n\n|a|word |# h|- x|1. y|    |\t|> |```\n|¦a¦b¦|¦-¦-¦|---|===|[a]: b|[a]:|<div>|**|[[|]]|`|==|[ ] |- - - - - - - - - -|text that goes on '
        .split('|')
        .map((piece) => piece.replaceAll('¦', '|'))
    let seed = 1
    const random = (below: number) => (seed = (seed * 48271) % 0x7fffffff) % below
    const piece = () => pieces[random(pieces.length)]!
    for (let round = 0; round < 20; round++) {
      const doc = Array.from({ length: 200 }, () => piece() + ['', '\n', '\n\n'][random(3)]!).join('')
      let state = EditorState.create({ doc, extensions: syntaxTreeField })
      for (let edit = 0; edit < 25; edit++) {
        const from = random(state.doc.length)
        const to = Math.min(state.doc.length, from + (random(3) ? 0 : random(40)))
        state = state.update({ changes: { from, to, insert: piece() } }).state
        const text = state.doc.toString()
        expect(outline(state.field(syntaxTreeField)), text).toEqual(outline(markdownDialectParser.parse(text)))
      }
    }
  })

  test('of a long note begins with what is shown, and goes on through edits', () => {
    const doc = 'Some *text* of a paragraph.\n\n- item\n- item\n\n'.repeat(5000)
    let state = EditorState.create({ doc, extensions: syntaxTreeField })
    expect(state.field(syntaxTreeField).length).toBeLessThan(doc.length / 2)
    state = state.update({ changes: { from: 30, insert: '**new** ' } }).state
    expect(parsedDocument(state.doc).length).toBeLessThan(doc.length / 2)
    expect(outline(parseMarkdownDocument(state.doc))).toEqual(
      outline(markdownDialectParser.parse(state.doc.toString())),
    )
  })
})
