import { Vim } from '@replit/codemirror-vim'
import { lastLineOf } from './lines.ts'
import { countAsVim } from './whole-lines.ts'

type Action = Parameters<typeof Vim.defineAction>[1]

/** The motions that fail if they can't move the cursor. Others, such as "0", may end where they began. */
const failing = /^\d*(?:[hlwbeWBE;,%nN]|g[eEjk]|[fFtT][^]|<(?:Left|Right|Space|BS)>)$/
/** In the last line, the vim layer lets "j" go to the end of it. */
const betweenLines = /^\d*(?:[jk+-]|<(?:Up|Down|CR)>)$/

/** The macro that is played, with the keys of its command so far. */
let playing: { typed: string; hasFailed: boolean } | null = null

/** A macro within another one ends both. */
const play: Action = function (this: Record<'replayMacro', Action>, cm, ...given) {
  if (playing) return this.replayMacro(cm, ...given)
  playing = { typed: '', hasFailed: false }
  try {
    this.replayMacro(cm, ...given)
  } finally {
    playing = null
  }
}

/** In Vim, a macro ends with the first motion that fails. The vim layer would go on, and change what stands there. */
export function endFailedMacros() {
  const handleKey = Vim.handleKey.bind(Vim)
  Vim.handleKey = (cm, key, origin) => {
    const macro = playing
    if (!macro || origin !== 'macro') return handleKey(cm, key, origin)
    if (macro.hasFailed) return true
    const before = cm.getCursor()
    const hadOperator = Boolean(cm.state.vim?.inputState.operator)
    macro.typed += key
    let isHandled: ReturnType<typeof handleKey>
    // Unless the cursor is there, "j" must not lead into the empty line behind the last line break.
    countAsVim(before.line <= lastLineOf(cm), () => {
      isHandled = handleKey(cm, key, origin)
    })
    const { inputState, insertMode, lastMotion } = cm.state.vim!
    if (inputState.keyBuffer.length || inputState.operator) return isHandled
    const { line, ch } = cm.getCursor()
    // An operator that has run forgets its motion.
    if (hadOperator) macro.hasFailed = !insertMode && lastMotion !== null
    else if (line === before.line)
      macro.hasFailed = betweenLines.test(macro.typed) || (ch === before.ch && failing.test(macro.typed))
    macro.typed = ''
    return isHandled
  }
  Vim.defineAction('playMacro', play)
  Vim.mapCommand('@<register>', 'action', 'playMacro', {}, {})
}
