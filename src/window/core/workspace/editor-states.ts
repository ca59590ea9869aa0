/** What an editor can be rebuilt from. The fields name what belongs to it besides the text: undo history and folds. */
interface SerializableState {
  toJSON(fields?: EditorStateFields): unknown
}

export interface EditorStateFields {
  [name: string]: unknown
}

/** By tab, so that two tabs of one note have an undo history each. */
const states = new Map<string, unknown>()
let fields: EditorStateFields = {}

/** Called once by the editor, which alone knows these fields. */
export function registerEditorStateFields(known: EditorStateFields): void {
  fields = known
}

export function saveEditorState(tabId: string, state: SerializableState): void {
  states.set(tabId, state.toJSON(fields))
}

export function restoreEditorState(tabId: string): { json: unknown; fields: EditorStateFields } | null {
  return states.has(tabId) ? { json: states.get(tabId), fields } : null
}

export const clearEditorStates = (): void => states.clear()

/** An editor may save the state of its tab only after that was closed. */
export function keepEditorStates(openTabs: ReadonlySet<string>): void {
  for (const tabId of states.keys()) if (!openTabs.has(tabId)) states.delete(tabId)
}
