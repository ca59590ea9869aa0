import type { ErrorDescription } from './codec.ts'

/** What travels between a page and the main process; each message is one encoded tuple. */
export type FromPage =
  | [kind: 'request', id: number, channel: string, args: unknown[]]
  | [kind: 'message', channel: string, args: unknown[]]

export type ToPage =
  /** The first entries of a long list, whose rest is the answer. */
  | [kind: 'part', id: number, entries: unknown[]]
  | [kind: 'answer', id: number, value: unknown]
  | [kind: 'failure', id: number, error: ErrorDescription]
  | [kind: 'event', channel: string, payload: unknown]

/** Where the page's server takes the bridge's socket. */
export const bridgePath = '/bridge'

/**
 * An empty page, given to everybody. The browser's first window begins here and is led on from outside: its address
 * stands in the command line, which every user of the machine can read, and must hold no key.
 */
export const emptyPage = '/empty'

/** Requests of the bridge script itself, which no member of `appBridge` passes on as they are. */
export interface BridgeRequests {
  /** Corrections for a word, none when it is spelled right. */
  'bridge:corrections': (word: string) => string[]
  /** Paths on disk of the files that the page keeps in the named global variable. */
  'bridge:file-paths': (variable: string) => string[]
  /** Moves or resizes the page's own window until the pointer's button is up. */
  'bridge:window-move': () => void
  'bridge:window-resize': (edge: string) => void
  /** A right click that the page itself has no menu for. */
  'bridge:edit-menu': (clicked: ClickedText) => void
  'bridge:menu-choice': (id: string) => void
  'bridge:question-answer': (id: number, button: number) => void
  /** What a path picker shows of a folder; null when it can't be read. */
  'bridge:list-folder': (folder: string) => PickerEntry[] | null
  'bridge:path-answer': (id: number, path: string | null) => void
  /** A standard editing command, done as if its keys were pressed, so that pasting brings rich content, too. */
  'bridge:edit-command': (command: EditCommand) => void
  /** The answer to `bridge:save`. */
  'bridge:saved': (id: number, saved: boolean) => void
}

/** Events for the bridge script itself. */
export interface BridgeEvents {
  'bridge:menu': BridgeMenuItem[]
  'bridge:application-menu': BridgeMenuItem[]
  'bridge:replace-word': string
  'bridge:question': Question
  'bridge:path-question': PathQuestion & { id: number }
  /** The page is about to go, or somebody is about to write the note of this path; the id names the answer. */
  'bridge:save': { id: number; path?: string }
}

export interface Question {
  id: number
  title: string
  message: string
  buttons: string[]
}

export interface PathQuestion {
  kind: 'folder' | 'file' | 'save'
  title: string
  button?: string
  /** Ends in "/", or in the name proposed for saving. */
  start: string
  /** Of the files that are wanted, in lower case; without them all are. */
  extensions?: string[]
}

export interface PickerEntry {
  name: string
  isFolder: boolean
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'

export interface ClickedText {
  /** The word under the pointer, in a field that can be edited. */
  word: string | null
  editable: boolean
  selected: boolean
}

export interface BridgeMenuItem {
  id: string
  separator: boolean
  label: string
  /** A standard command: the page names it and carries it out. */
  role?: string
  enabled: boolean
  accelerator?: string
  submenu?: BridgeMenuItem[]
}

/** Sent to the window when a menu is to be shown; whoever draws it answers with the chosen item. */
export const MENU_EVENT = 'yorv-menu'

/** Sent to the window before it closes or reloads, or a note changes: what only the page knows is to be written down. */
export const SAVE_EVENT = 'yorv-save'

export interface SaveRequest {
  /** Only this note is concerned, and the page stays. */
  path?: string
  /** The page stays until the work is done, or too much time has passed. It rejects when something is not saved. */
  wait(work: Promise<unknown>): void
}

/** Sent to the window when the main process has a question; the first button is also the answer of Escape. */
export const QUESTION_EVENT = 'yorv-question'

export interface QuestionRequest extends Omit<Question, 'id'> {
  answer(button: number): void
}

/** Sent to the window when a path is to be chosen and the desktop has no dialog for that. */
export const PATH_EVENT = 'yorv-path'

export interface PathRequest extends PathQuestion {
  list(folder: string): Promise<PickerEntry[] | null>
  answer(path: string | null): void
}

export interface MenuRequest {
  items: BridgeMenuItem[]
  x: number
  y: number
  choose(item: BridgeMenuItem): void
}
