import type { CodeMirror } from '@replit/codemirror-vim'
import { useEffect, useState } from 'react'
import { useSetting } from '#core/settings/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'

const VIM_MODE_LABELS = {
  normal: { label: 'NORMAL', tint: 'var(--text-3)' },
  insert: { label: 'INSERT', tint: 'var(--success)' },
  visual: { label: 'VISUAL', tint: 'var(--syntax-number)' },
  'visual-line': { label: 'V-LINE', tint: 'var(--syntax-number)' },
  'visual-block': { label: 'V-BLOCK', tint: 'var(--syntax-number)' },
  command: { label: 'COMMAND', tint: 'var(--warning)' },
} as const

type VimMode = keyof typeof VIM_MODE_LABELS

const EVERY = 50

/** The vim extension stores its state in a property of the view. */
function vimModeOf({ view }: MarkdownEditor): VimMode {
  const { state } = (view as { cm?: CodeMirror }).cm ?? {}
  if (state?.dialog) return 'command'
  if (state?.vim?.visualMode) {
    if (state.vim.visualLine) return 'visual-line'
    return state.vim.visualBlock ? 'visual-block' : 'visual'
  }
  return state?.vim?.insertMode ? 'insert' : 'normal'
}

function useVimModeStatus(editor: MarkdownEditor, enabled: boolean): VimMode | null {
  const [mode, setMode] = useState<VimMode>('normal')
  useEffect(() => {
    if (!enabled) return
    const look = () => setMode(vimModeOf(editor))
    look()
    const timer = setInterval(look, EVERY)
    return () => clearInterval(timer)
  }, [editor, enabled])
  return enabled ? mode : null
}

function VimStatus({ editor }: NotePartProps) {
  const [isOn] = useSetting('editor.vimMode')
  const mode = useVimModeStatus(editor, isOn)
  if (!mode) return null
  const { label, tint } = VIM_MODE_LABELS[mode]
  return (
    <span className="vim-mode" style={{ color: tint }}>
      -- {label} --
    </span>
  )
}

noteParts.status.add({ id: 'vim-mode', View: VimStatus })
