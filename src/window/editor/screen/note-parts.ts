import { createSlot, type Rendered } from '#core/registry/slot.ts'
import type { IconShape, MenuEntry } from '#core/ui/index.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

export interface NotePartProps {
  editor: MarkdownEditor
  path: string
}

type NotePart = { id: string } & Rendered<NotePartProps>

type NoteFooter = { id: string } & Rendered<NotePartProps & { onAttachmentFeedback?(): void }>

type SidePanel = NotePart & {
  /** Also its entry in the menu of view options. */
  label: string
  icon: IconShape
  useIsOpen(): boolean
  toggle(): void
}

type NoteView = NotePart & {
  label: string
  /** Asked with every change of the text. */
  suits(note: { path: string; text: string }): boolean
}

interface MenuSection {
  id: string
  /** Asked each time the menu opens; none leaves the section out. */
  entriesFor(note: NotePartProps): MenuEntry[]
}

/** What stands around the text of a note. A feature adds its parts here; a place without one takes no room. */
export const noteParts = {
  /** Between the title and the text, unless in zen mode. */
  toolbars: createSlot<NotePart>(),
  /** Above the text, at the selection. */
  overText: createSlot<NotePart>(),
  /** Under the text, where they fade while nobody needs them. */
  footers: createSlot<NoteFooter>(['tags', 'attachments']),
  /** At the text's end side. */
  beside: createSlot<SidePanel>(['outline', 'backlinks']),
  /** Other ways to show the note than its text, such as a board of its tasks. The head has a switch between them. */
  views: createSlot<NoteView>(),
  /** The beginning of the status line. */
  status: createSlot<NotePart>(['saved', 'sync', 'vim-mode']),
  /** Sections at the end of the menu of view options. */
  menu: createSlot<MenuSection>(['version-history', 'export']),
}
