/** What a template's script and the window tell each other, and what comes of a run. */

/** What a script asks the user. */
export type TemplateUiRequest =
  | { kind: 'prompt'; text: string; defaultValue?: string; multiline: boolean; throwOnCancel: boolean }
  | {
      kind: 'suggester'
      items: unknown[]
      displayItems: string[]
      placeholder?: string
      limit?: number
      defaultValue?: string
      throwOnCancel: boolean
    }
  | {
      kind: 'multi_suggester'
      items: unknown[]
      displayItems: string[]
      title?: string
      limit?: number
      defaultValues?: unknown[]
      throwOnCancel: boolean
    }

/** The value is the entered text, the chosen item, or the list of chosen items; null when cancelled. */
export interface TemplateUiAnswer {
  cancelled: boolean
  value: unknown
}

export interface TemplateFileRef {
  path: string
  /** The file's name without its ending. */
  basename: string
  name: string
}

export interface TemplateCursor {
  /** How long the output was when the script asked for the mark. */
  index: number
  order: number
}

export type TemplateFrontMatterChange = { op: 'set'; key: string; value: unknown } | { op: 'delete'; key: string }

export interface TemplateFileOperation {
  op: 'rename' | 'move'
  target: string
}

export interface TemplateNewNote {
  op: 'create_new'
  /** The text of a template, or the note that holds it. */
  template: string | TemplateFileRef
  filename?: string
  folder?: string
  openNew: boolean
}

/** What a script asked to be changed. Nothing of it has happened yet. */
export interface TemplateChanges {
  cursorAppends: { content: string }[]
  frontmatter: TemplateFrontMatterChange[]
  fileOps: TemplateFileOperation[]
  newNotes: TemplateNewNote[]
}

export interface TemplateRunResult extends TemplateChanges {
  output: string
  cursors: TemplateCursor[]
  /** These lines also show whether the run failed, see `templateRunError`. */
  logs: string[]
}

export interface TemplateUserScript {
  name: string
  source: string
}

/** What the worker knows of the note. Everything else it has to ask for. */
export interface TemplateWorkerContext {
  activeNotePath: string | null
  activeNoteTitle: string | null
  activeNoteContent: string | null
  selection: string
  vaultPath: string | null
  /** Only the scripts that the user allows to run. */
  userScripts: readonly TemplateUserScript[]
}

export type TemplateHostOperation =
  | TemplateUiRequest['kind']
  | 'clipboard'
  | 'file_exists'
  | 'file_find_tfile'
  | 'file_content'
  | 'include'

export interface TemplateHostRequest {
  type: 'host_request'
  id: number
  op: TemplateHostOperation
  payload: unknown
}

export interface TemplateHostAnswer {
  value: unknown
  cancelled?: boolean
  error?: string
}

export type TemplateSideEffect =
  | { type: 'side_effect'; op: 'cursor_append'; payload: { content: string } }
  | { type: 'side_effect'; op: 'frontmatter_set'; payload: { key: string; value: unknown } }
  | { type: 'side_effect'; op: 'frontmatter_delete'; payload: { key: string } }
  | { type: 'side_effect'; op: 'rename' | 'move'; payload: string }
  | { type: 'side_effect'; op: 'create_new'; payload: TemplateNewNote }

/** From the worker, where anything may have been written by a script: see `readWorkerMessage`. */
export type TemplateWorkerMessage =
  | TemplateHostRequest
  | TemplateSideEffect
  | { type: 'log'; line: string }
  | { type: 'result'; output: string; cursors: TemplateCursor[] }
  | { type: 'error'; message: string }

export type TemplateWindowMessage =
  | { type: 'run'; body: string; ctx: TemplateWorkerContext }
  | ({ type: 'host_response'; id: number } & TemplateHostAnswer)
