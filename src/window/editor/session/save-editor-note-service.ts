export interface EditorSaveRequest {
  write(): Promise<boolean>
  /** Whether the editor still holds the text that was written. */
  isCurrent(): boolean
  setHasChanges(hasChanges: boolean): void
  onFailure(error: unknown): void
  onResult(outcome: 'saved' | 'failed'): void
}

/** The one way in which an editor's text is saved. Never rejects. */
export const SaveEditorNoteService = {
  async call({ write, isCurrent, setHasChanges, onFailure, onResult }: EditorSaveRequest): Promise<boolean> {
    let saved = false
    let failure: unknown
    try {
      saved = await write()
    } catch (error) {
      failure = error
      console.error('[Editor] Error saving file:', error)
    }
    if (isCurrent()) setHasChanges(!saved)
    if (!saved) onFailure(failure)
    onResult(saved ? 'saved' : 'failed')
    return saved
  },
}
