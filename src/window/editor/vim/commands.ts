import { CodeMirror, Vim } from '@replit/codemirror-vim'
import { hiddenPropertiesEnd } from '../extensions/folding/frontmatter-collapse.ts'
import { substitute } from './replacements.ts'
import { countAsVim } from './whole-lines.ts'

type Command = Parameters<typeof Vim.defineEx>[2]
type Params = Parameters<Command>[1]
type Name = 'substitute' | 'global' | 'vglobal' | 'normal' | 'sort'

/** The vim layer calls its commands as methods of one object, so a new one under the same keys can call the old one. */
function wrap(name: Name, prefix: string, run: (command: Command, ...given: Parameters<Command>) => void) {
  const command = function (this: Record<Name, Command>, ...given: Parameters<Command>) {
    run((...args) => this[name](...args), ...given)
  }
  Vim.defineEx(`${name}InNote`, prefix, command as Command)
}

const exact = ({ source, flags }: RegExp) => new RegExp(source, flags.replace('i', ''))

/** Takes "/pattern/replacement/flags" apart. Another sign may stand for "/". */
function partsOf(text: string): [pattern: string, replacement: string, flags: string] {
  const [separator = '', ...rest] = text.match(/\\[^]|[^]/g) ?? []
  const parts: [string, string, string] = ['', '', '']
  let at = 0
  for (const sign of rest) {
    if (sign === separator && at < 2) at++
    else parts[at] += sign === `\\${separator}` ? separator : sign
  }
  return parts
}

/** What was searched for last. */
let query: RegExp | undefined
let mindsCase = false

/** Runs a command. Unless its pattern is that of the last search, it finds only what is spelled in the same way. */
function runExactly({ argString }: Params, isExact: boolean, run: () => void) {
  const before = mindsCase
  mindsCase = isExact && argString?.[0] !== argString?.[1]
  try {
    run()
    if (mindsCase && query) query = exact(query)
  } finally {
    mindsCase = before
  }
}

/** Lets ":s" and ":g" mind the case, as long as ":s" has no flag "i". The vim layer ignores it as in a search. */
function mindCase() {
  Object.defineProperty(Vim.getVimGlobalState_(), 'query', {
    get: () => (mindsCase && query ? exact(query) : query),
    set(next: RegExp | undefined) {
      query = next
    },
  })
  wrap('global', 'g', (command, cm, params) => runExactly(params, true, () => command(cm, params)))
  wrap('vglobal', 'v', (command, cm, params) => runExactly(params, true, () => command(cm, params)))
  wrap('substitute', 's', (command, cm, params) => {
    const { argString = '', callback } = params
    const [pattern, replacement, flags] = partsOf(argString)
    const isNew = /^[^\w\s]/.test(argString)
    // The vim layer would skip a line whose line break was replaced before. It gets only the first match of each line.
    const oncePerLine = isNew && !/[cg]/.test(flags)
    if (isNew) {
      const given = `${oncePerLine ? 'g' : ''}${flags}`
      // The vim layer ends a pattern at its first slash, and takes only "/" for certain.
      params.argString = `/${pattern.replaceAll('/', '\\x2f')}/${replacement.replaceAll('/', '\\/')}/${given}`
    }
    // ":g" goes on to its next line after this call, or once the user has answered for each match.
    if (flags.includes('c')) delete params.callback
    const given = { ...params, callback: flags.includes('c') ? callback : undefined }
    // For a range that ends with the last line, the vim layer would go on to the end of the note.
    const run = () => runExactly(params, !flags.includes('i'), () => command(cm, given as Params))
    countAsVim(false, () => substitute(run, oncePerLine, isNew ? replacement : undefined))
  })

  // What is marked while the user types ":s" is what it will replace.
  const { addOverlay } = CodeMirror.prototype
  CodeMirror.prototype.addOverlay = function (overlay) {
    const dialog = this.state.dialog
    const typed = dialog?.textContent?.startsWith(':') && dialog.querySelector('input')?.value
    const isExact = typed && !partsOf(typed.slice(typed.indexOf('/')))[2].includes('i')
    return addOverlay.call(this, isExact ? { query: exact(overlay.query) } : overlay)
  }
}

/**
 * ":norm" would also run once for each line that is hidden or behind the end, always in the nearest other line, and
 * ":sort" would mix hidden properties with the text.
 */
function skipMissingLines() {
  const skip = (command: Command, cm: Parameters<Command>[0], params: Params, line: number, lineEnd: number) => {
    const { state } = cm.cm6
    const first = Math.max(line, state.doc.lineAt(hiddenPropertiesEnd(state)).number - 1)
    const last = Math.min(lineEnd, cm.lastLine())
    if (first <= last) command(cm, { ...params, line: first, lineEnd: last })
  }
  wrap('normal', 'norm', (command, cm, { argString = '', ...others }) => {
    const params = { ...others, argString }
    const { line, lineEnd = line } = params
    if (typeof line === 'number') skip(command, cm, params, line, lineEnd as number)
    else command(cm, params)
  })
  wrap('sort', 'sor', (command, cm, params) => {
    const { line, lineEnd = line } = params as { line?: number; lineEnd?: number }
    skip(command, cm, params, line ?? 0, lineEnd ?? cm.lastLine())
  })
}

export function correctCommands() {
  mindCase()
  skipMissingLines()
}
