import type { CompletionContext, CompletionResult } from '@codemirror/autocomplete'
import { languages } from '@codemirror/language-data'
import type { EditorView } from '@codemirror/view'
import { trackEvent } from '#core/telemetry/index.ts'
import type { OfferedCompletion } from './offered-completion.ts'
import { textBefore } from './text-before.ts'

const POPULAR_CODE_LANGUAGE_BOOSTS: Record<string, number> = {
  javascript: 500,
  typescript: 490,
  python: 480,
  html: 470,
  css: 460,
  json: 450,
  shell: 440,
  sql: 430,
  markdown: 420,
  yaml: 410,
}

/** Shown as long as nothing was typed; other languages show their first alias. */
const PREFERRED_CODE_LANGUAGE_ALIASES: Record<string, string> = {
  ...Object.fromEntries(
    'javascript typescript python html css json sql markdown yaml'.split(' ').map((name) => [name, name]),
  ),
  shell: 'bash',
}

const codeLanguageCatalog = languages.map(({ name, alias }) => {
  const lower = name.toLowerCase()
  const aliases = [...new Set([...alias, lower.replace(/[^a-z0-9+#-]+/g, '-')])].filter(Boolean)
  return { name, lower, aliases }
})

function scoreLanguageAlias(alias: string, query: string): number {
  if (!query) return 0
  if (alias === query) return 2000
  if (alias.startsWith(query)) return 1000 - alias.length
  return alias.includes(query) ? 500 - alias.length : -1
}

function chooseLanguage(view: EditorView, { label }: OfferedCompletion, from: number, to: number): void {
  const { state } = view
  // The code begins on the next line, and an empty block has none yet: it would be typed into the closing fence.
  const insert = state.sliceDoc(to, to + 4) === '\n```' ? `${label}\n` : label
  const anchor = from + label.length + (to < state.doc.length ? 1 : 0)
  view.dispatch({ changes: { from, to, insert }, selection: { anchor }, userEvent: 'input.complete' })
  trackEvent('code_fence_language_selected', { language: label })
}

function findLanguages(query: string): OfferedCompletion[] {
  const found = codeLanguageCatalog.flatMap(({ name, lower, aliases }) => {
    let alias = PREFERRED_CODE_LANGUAGE_ALIASES[lower] ?? aliases[0]!
    let score = query ? -1 : 0
    for (const other of aliases) {
      const otherScore = scoreLanguageAlias(other, query)
      if (otherScore <= score) continue
      alias = other
      score = otherScore
    }
    return score < 0 ? [] : [{ name, alias, score: score + (POPULAR_CODE_LANGUAGE_BOOSTS[lower] ?? 0) }]
  })
  found.sort((one, other) => other.score - one.score || one.name.localeCompare(other.name))
  return found.map(({ name, alias, score }) => ({
    label: alias,
    detail: name,
    type: 'code-language',
    // A fence may name what is no language.
    takenBy: 'Tab',
    boost: score,
    apply: chooseLanguage,
  }))
}

export const OPENING_FENCE = /^\s*```([\w+#-]*)$/

/** Whether a fence at this line opens a block: all above have their end. */
function isOpeningFenceLine({ state: { doc } }: CompletionContext, lineNumber: number): boolean {
  let fences = 0
  for (const line of doc.iterLines(1, lineNumber)) if (/^\s*```/.test(line)) fences++
  return fences % 2 === 0
}

/** Languages behind the backticks that open a block of code. */
export function codeLanguageCompletionSource(context: CompletionContext): CompletionResult | null {
  const { state, pos } = context
  const typed = OPENING_FENCE.exec(textBefore(state, pos))?.[1]
  if (typed === undefined || !isOpeningFenceLine(context, state.doc.lineAt(pos).number)) return null
  const options = findLanguages(typed.toLowerCase())
  return options.length ? { from: pos - typed.length, options, filter: false } : null
}
