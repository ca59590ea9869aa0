import { useEffect, useState } from 'react'
import { useSetting } from '#core/settings/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'
import { vimModeOf, type VimMode } from '../vim/vim-mode.ts'

const VIM_MODE_LABELS = {
  normal: { label: 'NORMAL', tint: 'var(--text-3)' },
  insert: { label: 'INSERT', tint: 'var(--success)' },
  visual: { label: 'VISUAL', tint: 'var(--syntax-number)' },
  'visual-line': { label: 'V-LINE', tint: 'var(--syntax-number)' },
  'visual-block': { label: 'V-BLOCK', tint: 'var(--syntax-number)' },
  command: { label: 'COMMAND', tint: 'var(--warning)' },
} satisfies Record<VimMode, unknown>

const EVERY = 50

function useVimModeStatus(editor: MarkdownEditor, enabled: boolean): VimMode | null {
  const [mode, setMode] = useState<VimMode>('normal')
  useEffect(() => {
    if (!enabled) return
    const look = () => setMode(vimModeOf(editor.view))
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
