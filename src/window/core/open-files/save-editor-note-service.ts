export interface EditorSaveRequest {
  write(): Promise<boolean>
  /** Whether the editor still holds the text that was written. */
  isCurrent(): boolean
  setHasChanges(hasChanges: boolean): void
  onFailure(error: unknown): void
  onResult(outcome: 'saved' | 'failed'): void
}

/** Every text of an editor is saved through this service. Its promise never rejects. */
export const SaveEditorNoteService = {
  async call({ write, isCurrent, setHasChanges, onFailure, onResult }: EditorSaveRequest): Promise<boolean> {
    let saved = false
    let failure: unknown
    try {
      saved = await write()
    } catch (error) {
      failure = error
    }
    if (isCurrent()) setHasChanges(!saved)
    if (!saved) onFailure(failure)
    onResult(saved ? 'saved' : 'failed')
    return saved
  },
}
