import type { ComponentType } from 'react'
import type { IconShape } from '#core/ui/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

export interface NotePartProps {
  editor: MarkdownEditor
  path: string
}

type NotePart = ComponentType<NotePartProps>

interface SidePanel {
  /** Also its entry in the menu of view options. */
  label: string
  icon: IconShape
  useIsOpen(): boolean
  toggle(): void
  Panel: NotePart
}

/** What stands around the text, in this order. Each feature adds its part here; a place without one takes no room. */
export const noteParts: {
  /** Between the title and the text, unless in zen mode. */
  toolbars: NotePart[]
  /** Above the text, at the selection. */
  overText: NotePart[]
  /** Under the text. */
  footers: NotePart[]
  /** At the text's end side. */
  beside: SidePanel[]
} = { toolbars: [], overText: [], footers: [], beside: [] }
