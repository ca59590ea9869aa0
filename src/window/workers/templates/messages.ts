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
  /** The file's name without what tells the kind of note. */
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
  /** Also tells whether the run failed, see `templateRunError`. */
  logs: string[]
}

export interface TemplateUserScript {
  name: string
  source: string
}
