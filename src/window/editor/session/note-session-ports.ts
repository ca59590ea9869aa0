import type { ChangeSet } from '@codemirror/state'
import type { NoteText, NoteWriteAnswer, TextChange } from '#shared/notes/index.ts'

/** `step`: the save is part of a larger operation. `registry`: the caller is about to move or change the file. */
export type SaveTrigger = 'auto' | 'manual' | 'leave' | 'step' | 'registry'

export interface NoteSessionPorts {
  /** Returns null if there is no file, or if it still is the known version. */
  read(path: string, known: string): Promise<NoteText | null>
  write(path: string, text: string, given: { expected: string | null; keepsOther: boolean }): Promise<NoteWriteAnswer>
  /** In milliseconds after the last key. With 0, only the user saves. */
  saveDelay(): number
  /** Keeps a copy of text that has been unsaved for a while, in case the page crashes. */
  keep(path: string, typedOn: string, change: TextChange): Promise<boolean>
  forget(path: string): void
  onUnsaved(path: string, unsaved: boolean): void
  onSaving(path: string, saving: boolean): void
  onFailure(path: string, trigger: SaveTrigger, error: unknown): void
  onResult(trigger: SaveTrigger, outcome: 'saved' | 'failed'): void
  /** The save replaced a text of another program that no editor had shown. That text is now in this copy. */
  onOtherKept(copy: string): void
  /** An anchor was released, so the session may end. */
  onReleased(): void
}

/** An editor that shows the note. */
export interface NoteViewer {
  /** Takes in what was typed in another editor, or changed in the file. */
  follow(changes: ChangeSet, isTyped?: boolean): void
  lock(locked: boolean): void
}
