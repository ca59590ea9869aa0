import { Script } from 'node:vm'
import { EditorState } from '@codemirror/state'
import { expect, test } from 'vitest'
import { taskProgressOf } from '#core/lib/task-progress.ts'
import { diaryPreviewText } from '#core/daily-notes/list-daily-notes.ts'
import { readReflectionSection } from '#core/daily-notes/reflections.ts'
import { extractChecklistItems } from '#core/markdown/checklist-items.ts'
import { findAnchorLine } from '#editor/extensions/links-and-menus/anchors.ts'
import { isBlankItem } from '#editor/extensions/lists/enter-commands.ts'
import { parseTableLines } from '#editor/extensions/tables/table-model.ts'
import { deriveExtractedNoteTitle } from '#editor/screen/extracted-note-title.ts'
import { renameLinks } from '#editor/screen/first-names.ts'
import { extractOutlineHeadings } from '#editor/screen/outline-headings.ts'
import { containsSecret } from '#features/inbox/secrets.ts'
import { inPlaceOf, withoutOuterFence } from '#main/ai/operations/answer-text.ts'
import { buildNoteExcerpt } from '#main/ai/retrieval/note-excerpt.ts'
import { suggestFromEntities, suggestFromHeadings } from '#main/indexing/auto-tags/text-suggesters.ts'
import { chunkNote } from '#main/indexing/embeddings/chunk-note.ts'
import { parseNote } from '#main/indexing/parse-note.ts'
import { withKanbanWords } from '../notes/index.ts'
import { findMentions, mergeFrontMatter, readFrontMatter } from './index.ts'

/** What reads notes by itself or at a key, and what reads answers and the clipboard. */
const readers: Record<string, (text: string) => unknown> = {
  parseNote: (text) => parseNote(text, '/vault/Note.md', { folders: [], globalFilter: '' } as never),
  readFrontMatter,
  mergeFrontMatter: (text) => mergeFrontMatter(text, { tags: ['new'] }),
  findMentions: (text) => findMentions(text, 'Plan', 5),
  chunkNote,
  suggestFromHeadings,
  suggestFromEntities,
  buildNoteExcerpt: (text) => buildNoteExcerpt(text, 'Note', 'Which plan?', 500),
  taskProgressOf,
  diaryPreviewText,
  readReflectionSection,
  withKanbanWords,
  extractChecklistItems: (text) => extractChecklistItems(text, '/vault/Note.md', 'Note'),
  findAnchorLine: (text) => findAnchorLine(EditorState.create({ doc: text }), 'part'),
  isBlankItem: (text) => isBlankItem({ isTask: true } as never, text),
  parseTableLines: (text) => parseTableLines(text.split('\n')),
  deriveExtractedNoteTitle,
  renameLinks: (text) => renameLinks(text, 'Plan', 'New'),
  extractOutlineHeadings,
  containsSecret,
  withoutOuterFence: (text) => withoutOuterFence(text, ''),
  inPlaceOf: (text) => inPlaceOf(text, 'new'),
}

const signs = Array.from('\n \t\r\u2028\u00a0!"#$%&\'()*+,-./:;<=>?@[\\]^_`{|}~aA1é漢。📅')
const words = `[[ ]] ![ ![[ [a]( [a] ]( [[a| [^ [^1]: ^[ [x x] \`\` ** **a __ ~~ == $$ $a %% <a <a> </a> <!-- --> <a·id=" a=" |· |a \\|
  |·-· &amp; &# http:// www. a@b a. a· a·b· a: "a" 'a' \\" ·# #a #a· #a/ @task:abcdefgh due:2024-01-02· 2024-01-02 10:00 10:00-11:00·
  📅·2024-01-02· 🔁·every· {{ }} {{a <% [S1] (( () ^a· ·^a a_ a- a* *a· _a· \`a data: ;base64, <br> -· *· 1.· -·[·]· #· >· Ab· A·B·`
const lines = [
  '- [x] a',
  '- a',
  '- ',
  '# a',
  '# ',
  '>',
  '```',
  '```js',
  '~~~',
  '---',
  '  ',
  ' - ',
  'a',
  'a:',
  'a: b',
  'a|b',
  '[a]: b',
  '\r',
]
const pieces = [
  ...signs,
  ...words.split(/\s+/).map((word) => word.replaceAll('·', ' ')),
  ...lines.map((line) => `${line}\n`),
]
const places = [
  ['', ''],
  ['a', 'x'],
  ['', '\u2028y'],
  ['# a', 'x'],
  ['- [ ] ', ' x'],
  ['---\ntags:\n  - ', '\u2028y\n---\n'],
  ['---\na: ', '\n---\n'],
  ['---\n', '\n---\nx'],
  ['| a | b |\n| - | - |\n| ', ' | b |'],
  ['```', '\nx\n```'],
  ['[[', 'x'],
  ['<a ', 'x'],
  ['[^1]: ', 'x'],
  ['[', 'x'],
  ['> ', ' x'],
  ['"', 'x'],
  ['- ', '!x'],
  ['a\n', ']'],
] as const

const script = new Script('readOddText()')

/** Whether it ends within a second. Only the engine itself can end a pattern that doesn't. */
function isQuick(read: () => unknown): boolean {
  try {
    Object.assign(globalThis, { readOddText: read })
    script.runInThisContext({ timeout: 1000 })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT') return false
    throw error
  }
}

/** In microseconds, without what other programs take. */
const worked = () => process.cpuUsage().user

test.each(places)(
  'no 60 KB between %j and %j keep a reader busy for a second, whatever is repeated',
  (before, after) => {
    const slow: string[] = []
    for (const piece of pieces) {
      const textOf = (length: number) => before + piece.repeat(length / piece.length) + after
      const short = textOf(1000)
      const suspects = new Set<string>()
      isQuick(() => {
        for (const [name, read] of Object.entries(readers)) {
          suspects.add(name)
          const started = worked()
          read(short)
          // What takes a second for the long text takes more than this for a sixtieth of it.
          if (worked() - started < 200) suspects.delete(name)
        }
      })
      for (const name of suspects) {
        const isLongQuick = () => isQuick(() => readers[name]!(textOf(60_000)))
        // Twice, since a busy machine may need the first second for something else.
        if (!isLongQuick() && !isLongQuick()) slow.push(`${name}: ${JSON.stringify(piece)}`)
      }
    }
    expect(slow).toEqual([])
  },
)
