import { EditorState, Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { inlineAnalysisField } from '../extensions/inline/inline-analysis.ts'
import { syntaxTreeField } from '../dialect/index.ts'
import { drawnEmbedTexts, embedTextField, embedTexts } from './embed-texts.ts'

const targetsIn = (text: string) => drawnEmbedTexts(Text.of(text.split('\n'))).map(({ target }) => target)

test.each([
  ['![[a.png|300]] and ![[b]]\n> ![[c]]\n- ![[d]]', ['a.png', 'b', 'c', 'd']],
  ['\\![[a]] \\\\![[b]] [[c]]', ['b']],
  ['`![[a]]`\n\n```\n![[b]]\n```\n\n    ![[c]]\n\n%% ![[d]] %%\n\n<b>![[e]]</b> $![[f]]$', []],
  ['---\ncover: "![[a.png]]"\n---\n![[b]]', ['b']],
])('embeds of %j', (text, targets) => expect(targetsIn(text)).toEqual(targets))

test('an edit finds what a look at the whole text finds', () => {
  let state = EditorState.create({
    doc: '![[a]]\ntext ![[b|B]] text\n![[c]]',
    extensions: [syntaxTreeField, inlineAnalysisField, embedTextField],
  })
  const edits = [
    { from: 0, insert: 'x' },
    { from: 8, to: 9, insert: '' },
    { from: 3, insert: ']]\n![[' },
    [
      { from: 0, to: 2 },
      { from: 20, insert: '![[new]]' },
    ],
    { from: 0, to: 30, insert: '' },
  ]
  for (const changes of edits) {
    state = state.update({ changes }).state
    expect(state.field(embedTextField)).toEqual(embedTexts(Text.of(state.doc.toString().split('\n'))))
  }
})
