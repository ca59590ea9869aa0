import { useState } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { uiStore } from '#core/workspace/index.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'
import { AutoHideReveal } from './auto-hide-reveal.tsx'

/** The parts under the text. Zen mode shows only the attached files. */
export function NoteFooter(note: NotePartProps) {
  const isZen = uiStore((state) => state.zenMode)
  const [revealSignal, setRevealSignal] = useState(0)
  const shown = noteParts.footers.entries.filter(({ id }) => !isZen || id === 'attachments')
  if (!shown.length) return null
  const parts = shown.map(({ id, View }) => (
    <View key={id} {...note} onAttachmentFeedback={() => setRevealSignal((signal) => signal + 1)} />
  ))
  return (
    <AutoHideReveal notePath={note.path} revealSignal={revealSignal} persistent={isZen || isNativeMobile()}>
      {parts}
    </AutoHideReveal>
  )
}
