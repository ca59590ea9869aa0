import type { TemplateRunResult, TemplateUserScript } from '#workers/templates/messages.ts'

/** What a run knows of the note and the vault. */
export interface TemplateRunContext {
  activeNotePath: string | null
  activeNoteTitle: string | null
  activeNoteContent: string | null
  selection: string
  vaultPath: string | null
  settings: Readonly<Record<string, unknown>>
  /** Without it includes give the empty text. */
  readFile?(path: string): Promise<string | null>
  notesIndex?: readonly { path: string }[]
  userScripts?: readonly TemplateUserScript[]
}

export interface TemplateRenderRequest {
  /** The template. */
  rawContent: string
  /** The note that it is rendered for. */
  notePath: string | null
  activeContent?: string
  selection?: string
  /** Instead of the title that the path gives. */
  title?: string
  vaultPath?: string | null
  /** The note has had this template before: the user knows what there is to say. */
  isRepeated?: boolean
}

export interface RenderedTemplate {
  text: string
  /** The cursor's position afterwards, or null for the end of the text. */
  cursorOffset: number | null
  /** What a script asked to be changed, for `applyTemplateChanges` once the text stands in the note. */
  sideEffects: TemplateRunResult | null
  /** Why there is no text. */
  error: string | null
}
