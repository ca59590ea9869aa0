import { EditorSelection, EditorState, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { expect, test } from 'vitest'
import {
  insertHorizontalRule,
  insertMarkdownLink,
  setHeadingLevel,
  toggleInlineMarker,
  toggleLinePrefix,
  wrapSelectionInCodeFence,
  wrapSelectionInWikilink,
  type InlineMarker,
} from './index.ts'

/** In these texts, "‹" and "›" enclose a selection, and "|" is a cursor. */
function run(marked: string, command: (view: EditorView) => boolean, readOnly = false): string {
  const ranges = []
  let doc = ''
  let open: number | null = null
  for (const sign of marked) {
    if (sign === '|') ranges.push(EditorSelection.cursor(doc.length))
    else if (sign === '‹') open = doc.length
    else if (sign === '›') ranges.push(EditorSelection.range(open!, doc.length))
    else doc += sign
  }
  const extensions = [EditorState.allowMultipleSelections.of(true), EditorState.readOnly.of(readOnly)]
  let state = EditorState.create({ doc, selection: EditorSelection.create(ranges), extensions })
  const view = {
    get state() {
      return state
    },
    dispatch: (...specs: TransactionSpec[]) => void (state = state.update(...specs).state),
  }
  expect(command(view as EditorView)).toBe(!readOnly)
  let text = state.sliceDoc()
  for (const { from, to, empty } of state.selection.ranges.toReversed()) {
    text = empty
      ? `${text.slice(0, from)}|${text.slice(from)}`
      : `${text.slice(0, from)}‹${text.slice(from, to)}›${text.slice(to)}`
  }
  return text
}

test.each<[InlineMarker, string, string]>([
  ['**', 'a wo|rd b', 'a **wo|rd** b'],
  ['**', 'a **wo|rd** b', 'a wo|rd b'],
  ['**', '‹word ›b', '**‹word›** b'],
  ['**', '‹**word**›', '‹word›'],
  ['**', '‹你好。›然后', '**‹你好›**。然后'],
  ['**', '‹你好。›\n好', '**‹你好。›**\n好'],
  ['**', '他说你|好了', '他说**你|好**了'],
  ['**', 'a ‹“b”›c', 'a “**‹b›**”c'],
  ['**', 'a ‹“**b**”›c', 'a “‹b›”c'],
  ['**', 'a ‹“b.”› c', 'a **‹“b.”›** c'],
  ['**', '***wo|rd***', '*wo|rd*'],
  ['*', '***‹word›***', '**‹word›**'],
  ['**', '_wo|rd_', '***wo|rd***'],
  ['_', '**‹word›**', '***‹word›***'],
  ['*', '**‹word›**', '*‹word›*'],
  ['~~', '**‹word›**', '~~**‹word›**~~'],
  ['**', '‹ plain\n\n**bold**›', ' **‹plain**\n\nbold›'],
  ['**', ' **‹plain**\n\nbold›', ' ‹plain\n\n**bold›**'],
  ['**', '‹a\n- b\n2. [ ] c\n> - d\n\n# e›', '**‹a**\n- **b**\n2. [ ] **c**\n> - **d**\n\n# **e›**'],
  ['**', '**‹a**\n- **b**\n\n- **c›**', '‹a\n- b\n\n- c›'],
  ['*', '‹* a\n* b›', '* *‹a*\n* *b›*'],
  ['**', '-‹ a\n-› b', '- **‹a›**\n- b'],
  ['**', 'one - t‹wo\nth›ree', 'one - t**‹wo**\n**th›**ree'],
  ['**', 'w|or|d and o|ther', '**w|or|d** and **o|ther**'],
  ['`', 'a | b', 'a `|` b'],
  ['%%', 'a %%|%% b', 'a | b'],
  ['==', '‹one› ‹two›', '==‹one›== ==‹two›=='],
])('%s turns %j into %j', (marker, before, after) => {
  expect(run(before, (view) => toggleInlineMarker(view, marker))).toBe(after)
})

test.each<[string, (view: EditorView) => boolean, string, string]>([
  ['another level', (view) => setHeadingLevel(view, 2), '# one|', '## one|'],
  ['the same level', (view) => setHeadingLevel(view, 2), '## one|', 'one|'],
  ['no level', (view) => setHeadingLevel(view, 0), '#  one|', ' one|'],
  ['a heading from a task in a quote', (view) => setHeadingLevel(view, 2), '> - [ ] one|', '> ## one|'],
  ['bullets', (view) => toggleLinePrefix(view, '- '), '‹a\n- b\nc\n›d', '- ‹a\nb\n- c\n›d'],
  ['tasks from bullets', (view) => toggleLinePrefix(view, '- [ ] '), '‹- a\n\n  * b›', '‹- [ ] a\n\n  - [ ] b›'],
  ['bullets from tasks', (view) => toggleLinePrefix(view, '- '), '- [x] a|', '- a|'],
  ['numbers', (view) => toggleLinePrefix(view, '1. '), '1. a\n‹- b\nc›', '1. a\n‹2. b\n3. c›'],
  ['tasks in a list and a quote', (view) => toggleLinePrefix(view, '- [ ] '), '‹  a\n> - b›', '‹  - [ ] a\n> - [ ] b›'],
  ['quotes', (view) => toggleLinePrefix(view, '> '), '‹- a\n\n> b›', '> ‹- a\n> \nb›'],
  ['a bullet for a new line', (view) => toggleLinePrefix(view, '- '), '|', '- |'],
  ['a fence', wrapSelectionInCodeFence, 'a‹b› c\nd', 'a\n```\n‹b›\n```\nc\nd'],
  ['a fence around lines', wrapSelectionInCodeFence, '‹a\n```\n›b', '````\n‹a\n```›\n````\nb'],
  ['a fence in a list', wrapSelectionInCodeFence, '- [ ] a ‹b›\n- c', '- [ ] a \n  ```\n  ‹b›\n  ```\n- c'],
  ['a fence in a quote', wrapSelectionInCodeFence, '> |\n\na', '> ```\n> |\n> ```\n\na'],
  ['an empty fence', wrapSelectionInCodeFence, '|', '```\n|\n```'],
  ['a note link', wrapSelectionInWikilink, '‹Plan›', '[[Plan|]]'],
  ['a link', insertMarkdownLink, '‹a› |', '[a](|) [|]()'],
  ['a rule behind text', insertHorizontalRule, 'a|b\nc', 'ab\n\n---\n\n|\nc'],
  ['a rule under text, which must not become a heading', insertHorizontalRule, 'ab\n|', 'ab\n\n---\n\n|'],
])('%s', (_, command, before, after) => {
  expect(run(before, command)).toBe(after)
  expect(run(before, command, true)).toBe(before)
})
