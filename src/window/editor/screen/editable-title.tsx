import { Bookmark, Check, FileX } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useLasting } from '#core/lib/index.ts'
import { notesController } from '#core/notes/index.ts'
import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { Icon, IconButton, isShortcutPress, Spinner, useBeforeLeaving } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { noteFileSuffix, pathBaseName } from '#shared/paths/index.ts'
import { FILE_DELETED } from './deleted-file.ts'
import { giveFirstName } from './first-names.ts'
import type { MarkdownEditor } from './markdown-editor.ts'

export interface EditableTitleProps {
  /** Stands in the place of the name, which can't be changed then. */
  titleControl?: ReactNode
  path: string
  isLoading: boolean
  hasChanges: boolean
  isSaving: boolean
  /** By another program. */
  isDeleted: boolean
  isBookmarked: boolean
  onToggleBookmark(path: string): void
  /** It was just made, and is named first. */
  isNew: boolean
  onClearNewlyCreated(): void
  editor: MarkdownEditor | null
}

const RENAME_FAILED = 'The note could not be renamed'

/** Most saves are over before anyone could see a sign of them. */
const SHORT_SAVE = 400

function SaveState({
  hasChanges,
  isSaving,
  isDeleted,
}: Pick<EditableTitleProps, 'hasChanges' | 'isSaving' | 'isDeleted'>) {
  if (useLasting(isSaving, SHORT_SAVE)) return <Spinner />
  if (hasChanges) return <i className="dot" role="img" aria-label="Unsaved changes" data-tip="Unsaved changes" />
  const state = isDeleted ? FILE_DELETED : 'Saved'
  return (
    <span className="saved" role="img" aria-label={state} data-tip={state}>
      <Icon of={isDeleted ? FileX : Check} />
    </span>
  )
}

/** The note's name, which a double click makes writable. */
export function EditableTitle(props: EditableTitleProps) {
  const { path, isLoading, isNew, onClearNewlyCreated, editor } = props
  const name = stripKnownNoteSuffix(pathBaseName(path))
  const [edited, setEdited] = useState<string | null>(null)
  const [wasNew, setWasNew] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const isCommitting = useRef(false)
  const refocusing = useRef<ReturnType<typeof setTimeout>>(undefined)

  if (isNew && !isLoading && !wasNew) {
    setWasNew(true)
    setEdited(name)
  }
  useEffect(() => {
    if (wasNew) onClearNewlyCreated()
  }, [wasNew, onClearNewlyCreated])

  const isEditing = edited !== null
  useEffect(() => {
    if (!isEditing) return
    field.current?.focus()
    field.current?.select()
    // The note's text takes the focus when it arrives. Where it hasn't, a first letter may stand in the field by now.
    refocusing.current = setTimeout(() => {
      if (document.activeElement !== field.current) field.current?.select()
    }, 50)
    return () => clearTimeout(refocusing.current)
  }, [isEditing])

  function write(toStart: boolean) {
    if (toStart) editor?.view.dispatch({ selection: { anchor: 0 } })
    editor?.view.focus()
  }

  function stop(toStart: boolean) {
    setEdited(null)
    setError(null)
    requestAnimationFrame(() => {
      // Whoever has clicked into the text, or writes there already, goes on where they are.
      const { activeElement } = document
      if (!activeElement || activeElement === document.body) write(toStart)
    })
  }

  /** What the user is told when the note keeps its name. */
  async function rename(fileName: string): Promise<string | null> {
    try {
      const { success, newPath = path, error: refusal } = await notesController.rename(path, fileName)
      if (!success) return refusal || RENAME_FAILED
      void giveFirstName(path, newPath)
      return null
    } catch (failure) {
      console.error('[EditableTitle] Error renaming note:', failure)
      return RENAME_FAILED
    }
  }

  async function commit(written: string) {
    const next = written.trim()
    if (isCommitting.current) return
    isCommitting.current = true
    clearTimeout(refocusing.current)
    try {
      // What is typed while the file gets its name belongs to the text already.
      if (document.activeElement === field.current) write(true)
      if (!next || next === name) {
        void giveFirstName(path, path)
        return stop(true)
      }
      // What is typed while its text is still being read can only stand in a note that keeps its place until then.
      await editor?.untilRead()
      const give = () => rename(next + (noteFileSuffix(path) || '.md'))
      const refusal = await (editor?.writeDuring(give) ?? give())
      if (refusal === null) return stop(true)
      // The name stays there to be mended; the user writes on in the text, or has gone on to another note.
      if (field.current) setError(refusal)
      else uiController.showToast(`"${name}" keeps its name. ${refusal}`, 'error')
    } finally {
      isCommitting.current = false
    }
  }

  /** The page is about to go, and what is written counts as it does when the field is left. */
  useBeforeLeaving(isEditing, () => edited !== null && error === null && commit(edited))

  if (edited !== null) {
    return (
      <span className="title-field">
        <input
          ref={field}
          className="running-head"
          aria-label="Name"
          aria-invalid={error !== null}
          value={edited}
          spellCheck={false}
          onChange={(event) => {
            setEdited(event.target.value)
            setError(null)
          }}
          // A refused name left alone stays as the note was named.
          onBlur={() => void (error === null ? commit(edited) : setEdited(null))}
          onKeyDown={(event) => {
            if (!isShortcutPress(event)) event.stopPropagation()
            if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
            event.preventDefault()
            if (event.key === 'Enter') return void commit(edited)
            isCommitting.current = true
            void giveFirstName(path, path)
            stop(false)
            requestAnimationFrame(() => (isCommitting.current = false))
          }}
        />
        {error && <small role="alert">{error}</small>}
      </span>
    )
  }
  return (
    <>
      {props.titleControl ?? (
        <span className="running-head cut" data-tip="Double-click to rename" onDoubleClick={() => setEdited(name)}>
          {name}
        </span>
      )}
      <SaveState {...props} />
      {props.isBookmarked && (
        <IconButton
          icon={Bookmark}
          className="bookmarked"
          small
          label="Remove bookmark"
          onClick={() => props.onToggleBookmark(path)}
        />
      )}
    </>
  )
}
