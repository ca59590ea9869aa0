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
  /** The panel's name, also in the menu of view options. */
  label: string
  icon: IconShape
  useIsOpen(): boolean
  toggle(): void
}

type NoteView = { id: string } & Rendered<NotePartProps & { onShowText(): void }> & {
    label: string
    icon?: IconShape
    /** A part beside the title switches this view. It hides the footer, and closes when it no longer suits. */
    standsAlone?: true
    /** Called whenever the text has changed. */
    suits(note: { path: string; text: string }): boolean
  }

export interface TitlePartProps {
  /** Null until the editor was created. */
  editor: MarkdownEditor | null
  path: string
  /** The id of the view that is shown instead of the text. */
  shownView: string | undefined
  onShowView(id?: string): void
}

type TitlePart = {
  id: string
  /** Beside the note's name, or in its place. */
  place: 'before' | 'instead' | 'after'
  suits(path: string): boolean
} & Rendered<TitlePartProps>

interface MenuSection {
  id: string
  /** Called each time the menu opens. A section without entries is left out. */
  entriesFor(note: NotePartProps): MenuEntry[]
}

/** The places around the text of a note, to which features add their parts. An empty place takes no room. */
export const noteParts = {
  /** Between the title and the text, unless in zen mode. */
  toolbars: createSlot<NotePart>(),
  /** Above the text, at the selection. */
  overText: createSlot<NotePart>(),
  /** At the note's name, for some notes. */
  title: createSlot<TitlePart>(),
  /** Under the text. They fade out while the pointer is elsewhere. */
  footers: createSlot<NoteFooter>(['tags', 'attachments']),
  /** At the text's end side. */
  beside: createSlot<SidePanel>(['outline', 'backlinks']),
  /** Other ways to show the note, such as a board of its tasks. The user switches between them in the head. */
  views: createSlot<NoteView>(),
  /** The beginning of the status line. */
  status: createSlot<NotePart>(['saved', 'sync', 'vim-mode']),
  /** Sections at the end of the menu of view options. */
  menu: createSlot<MenuSection>(['version-history', 'export']),
}
