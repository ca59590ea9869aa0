import type { CompletionContext, CompletionResult } from '@codemirror/autocomplete'
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'
import { isPositionInCode } from '../setup/code-position.ts'
import { heldRangesExtension, holdRange } from '../setup/held-range.ts'
import { emojiUsageStore, recordEmojiUse } from './emoji-usage.ts'
import { textBefore } from './text-before.ts'

/** The names of all emoji are half a megabyte: they come with the first that is looked for. */
const loadSearch = () => import('./emoji-search.ts')
let search: Awaited<ReturnType<typeof loadSearch>> | undefined
const getSearch = async () => (search ??= await loadSearch())

export const EMOJI_WORD = /(?:^|[\s([{]):([\w+-]{2,})$/
const CLOSED_SHORTCODE = /(?:^|[\s([{])(:([\w+-]{2,}):)$/

/** ":-D", ":oO", "at :30" and "Total :100" are meant as they are typed. */
const isName = (word: string) => /^[a-z][^A-Z]*$/.test(word)

const insertEmoji = (view: EditorView, emoji: string, from: number, to: number) =>
  view.dispatch({
    changes: { from, to, insert: emoji },
    selection: { anchor: from + emoji.length },
    userEvent: 'input.complete',
  })

/** Emoji after a colon and two letters. */
export async function emojiCompletionSource(context: CompletionContext): Promise<CompletionResult | null> {
  const { state, pos } = context
  const word = EMOJI_WORD.exec(textBefore(state, pos))?.[1]
  if (word === undefined || isPositionInCode(context, pos)) return null
  const { searchEmoji } = await getSearch()
  const results = searchEmoji(word, emojiUsageStore.snapshot())
  if (!results.length) return null
  return {
    from: pos - word.length - 1,
    filter: false,
    options: results.map(({ emoji, label, shortcode, matchedTerm, entry, tier }, place) => ({
      label,
      // An apple has ":pp" only in the middle of its name.
      takenBy: isName(word) && tier < 3 ? ('Enter' as const) : ('Tab' as const),
      displayLabel: `${emoji}  ${label}`,
      detail: matchedTerm === shortcode ? '' : `matches ${matchedTerm}`,
      boost: results.length - place,
      apply(view: EditorView, _completion: unknown, from: number, to: number) {
        insertEmoji(view, emoji, from, to)
        recordEmojiUse(shortcode, entry.shortcodes[0]!)
      },
    })),
  }
}

async function replaceShortcode({ view, state }: ViewUpdate, shortcode: string, name: string): Promise<void> {
  const { head } = state.selection.main
  // The first emoji has to be loaded, and the user types on meanwhile.
  const held = holdRange(view, head - shortcode.length, head)
  const { emojiForName } = await getSearch()
  const place = held.get()
  held.release()
  const found = emojiForName(name, emojiUsageStore.snapshot())
  if (!found || !place || view.state.sliceDoc(place.from, place.to) !== shortcode) return
  view.dispatch({ changes: { ...place, insert: found.emoji }, userEvent: 'input.complete' })
  recordEmojiUse(found.base, found.main)
}

const replacer = ViewPlugin.define(() => ({
  update(update: ViewUpdate) {
    const { state, docChanged, transactions } = update
    const { head, empty } = state.selection.main
    if (!docChanged || !empty || head < 4 || !transactions.some((one) => one.isUserEvent('input.type'))) return
    const [, shortcode, name] = CLOSED_SHORTCODE.exec(textBefore(state, head)) ?? []
    if (shortcode && name && !isPositionInCode(update, head)) void replaceShortcode(update, shortcode, name)
  },
}))

/** ":tada:" becomes what it says with its last colon. */
export const emojiShortcodeReplacer = [heldRangesExtension, replacer]
