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

type NoteView = { id: string } & Rendered<NotePartProps & { onShowText(): void }> & {
    label: string
    icon?: IconShape
    /** Switched by a part beside the title. It has the page without the footer, and ends with the notes that it suits. */
    standsAlone?: true
    /** Asked with every change of the text. */
    suits(note: { path: string; text: string }): boolean
  }

export interface TitlePartProps {
  /** Null until it is there. */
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
  /** Asked each time the menu opens; none leaves the section out. */
  entriesFor(note: NotePartProps): MenuEntry[]
}

/** What stands around the text of a note. A feature adds its parts here; a place without one takes no room. */
export const noteParts = {
  /** Between the title and the text, unless in zen mode. */
  toolbars: createSlot<NotePart>(),
  /** Above the text, at the selection. */
  overText: createSlot<NotePart>(),
  /** At the note's name, for some notes. */
  title: createSlot<TitlePart>(),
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
