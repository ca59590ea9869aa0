import type { CompletionContext, CompletionResult, CompletionSource } from '@codemirror/autocomplete'
import type { NoteNames } from '#core/note-files/note-names.ts'
import { isPositionInCode } from '../setup/code-position.ts'
import { bestOf } from './best-of.ts'
import { findNoteNames } from './note-name-list.ts'
import type { OfferedCompletion } from './offered-completion.ts'
import { textBefore } from './text-before.ts'

const LONGEST_LIST = 15
const LONGEST_NAME = 300

/** Suggests notes after "[[". */
export function wikilinkCompletionSource(getNotes: () => NoteNames): CompletionSource {
  return (context: CompletionContext): CompletionResult | null => {
    const { state, pos } = context
    const typed = /\[\[([^\]\n]{0,300})$/.exec(textBefore(state, pos))?.[1]
    // In code, "[[" is no link.
    if (typed === undefined || isPositionInCode(context, pos)) return null
    const after = state.sliceDoc(pos, Math.min(state.doc.lineAt(pos).to, pos + LONGEST_NAME))
    // In an existing link, the chosen name replaces the old one, and the link's own text stays.
    const isInWording = typed.includes('|')
    if (isInWording && /^[^[\]]+\]\]/.test(after)) return null
    const keepsWording = !isInWording && /^[^[\]|]*\|[^[\]]*\]\]/.test(after)
    const replaced = keepsWording ? /^[^|]*/ : /^[^[\]|]*\]\]|^\]?/
    const to = pos + replaced.exec(after)![0].length
    const end = keepsWording ? '' : ']]'
    const known = getNotes()
    const options: OfferedCompletion[] = findNoteNames(known, typed, LONGEST_LIST).map((name) => ({
      label: name,
      detail: 'note',
      apply: `${name}${end}`,
      takenBy: 'Enter',
    }))
    // The name may be followed by a heading or the link's own text.
    const target = typed.replace(/\|.*/, '')
    if (target && !target.startsWith('#') && !known.locate(target))
      options.push({
        label: `Create "${typed}"`,
        detail: 'new',
        boost: -100,
        apply: `${typed}${end}`,
        takenBy: 'Enter',
      })
    return options.length ? { from: pos - typed.length, to, options, filter: false } : null
  }
}

export interface CountedTag {
  name: string
  count: number
}

const collator = new Intl.Collator()

/** Suggests tags after "#". */
export function tagCompletionSource(getTags: () => readonly CountedTag[]): CompletionSource {
  return (context: CompletionContext): CompletionResult | null => {
    const { state, pos } = context
    const typed = /(?:^|\s)#([\p{L}\p{M}\p{N}_/-]*)$/u.exec(textBefore(state, pos))?.[1]
    if (typed === undefined || isPositionInCode(context, pos)) return null
    const query = typed.toLowerCase()
    const rank = ({ name }: CountedTag) => {
      const lower = name.toLowerCase()
      return lower === query ? 0 : lower.startsWith(query) ? 1 : 2
    }
    const matching = getTags().filter(({ name }) => name.toLowerCase().includes(query))
    const best = bestOf(
      matching,
      LONGEST_LIST,
      (one, other) => rank(one) - rank(other) || other.count - one.count || collator.compare(one.name, other.name),
    )
    // Enter chooses a tag only if the typed text is the beginning of one, and not a whole tag. "Room #2" is no tag.
    const isBegun = query !== '' && best[0]?.name.toLowerCase() !== query
    const takenBy = /\p{L}/u.test(query) ? 'Enter' : 'Tab'
    const options = best.map(({ name, count }): OfferedCompletion => ({
      label: `#${name}`,
      detail: `${count} notes`,
      apply: `#${name}`,
      takenBy: isBegun && name.toLowerCase().startsWith(query) ? takenBy : undefined,
    }))
    return options.length ? { from: pos - typed.length - 1, options, filter: false } : null
  }
}
