import { useEffect, useState } from 'react'
import { brainstormController } from '#core/brainstorm/index.ts'
import {
  answerSaveRequests,
  EDITOR_SAVE_REQUIRED,
  isAtOrBelow,
  openEditorRegistry,
  stripKnownNoteSuffix,
} from '#core/note-files/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { appStore, setUnsaved, uiController } from '#core/workspace/index.ts'
import { onNoteChanged } from '#editor/session/changed-notes.ts'
import { VAULT_GONE } from '#shared/notes/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { BoardDocument } from './board-document.ts'

const notSaved = 'Could not save this board. Please retry before closing it.'
const vaultGone = 'The vault folder is gone. Your board is kept here, and saved once the folder is back.'

interface OpenBoard {
  editors: number
  unregister(): void
}

/** Those without an editor stay until their last changes are saved. */
const openBoards = new Map<BoardDocument, OpenBoard>()

function forgetIfDone(document: BoardDocument): void {
  const open = openBoards.get(document)
  if (!open || open.editors || document.unsaved) return
  open.unregister()
  openBoards.delete(document)
}

const warn = (error: unknown) => console.warn('[Brainstorm] copy of unsaved board failed:', error)

function start(path: string): BoardDocument {
  const document: BoardDocument = new BoardDocument(path, {
    getVaultPath: () => appStore.getState().vaultPath,
    read: (from, known) => requireAppBridge().readNoteText(from, known === undefined ? {} : { known }),
    write: (to, text, given) => requireAppBridge().writeNoteText(to, text, given),
    keep: (from, copy) => requireAppBridge().keepUnsavedText(from, copy).catch(warn),
    forget: (from) => requireAppBridge().forgetUnsavedText(from).catch(warn),
    findCopy: (from) => requireAppBridge().findUnsavedText(from),
    onUnsaved(changed, unsaved) {
      setUnsaved(changed, unsaved)
      if (!unsaved) queueMicrotask(() => forgetIfDone(document))
    },
    onSaved: brainstormController.saved,
    onFailure(error) {
      const isGone = error instanceof Error && error.message === VAULT_GONE
      uiController.showToast(isGone ? vaultGone : notSaved, 'error')
    },
    onOtherKept(copy) {
      const title = stripKnownNoteSuffix(pathBaseName(copy))
      uiController.showToast(`This board was changed by another program. Its version is now in "${title}"`, 'warning')
    },
  })
  const unregister = openEditorRegistry.register({
    path: () => document.path,
    lock: (locked) => document.lock(locked),
    async flush(accepts) {
      if (accepts(document.path) && !(await document.save(true))) throw new Error(EDITOR_SAVE_REQUIRED)
    },
    rename(oldPath, newPath) {
      if (isAtOrBelow(document.path, oldPath)) document.follow(newPath + document.path.slice(oldPath.length))
    },
    keepCopy: () => document.keepCopy(),
  })
  openBoards.set(document, { editors: 0, unregister })
  return document
}

let isFollowing = false

function followFiles(): void {
  if (isFollowing) return
  isFollowing = true
  onNoteChanged(({ path, version }) => {
    for (const document of openBoards.keys()) if (document.path === path) void document.fileChanged(version)
  })
  answerSaveRequests(() => uiController.showToast(notSaved, 'error'))
}

/** All editors of a path get the same document. Each has to leave it. */
function openBoardDocument(path: string): BoardDocument {
  followFiles()
  const document = [...openBoards.keys()].find((other) => other.path === path) ?? start(path)
  openBoards.get(document)!.editors++
  return document
}

/** Saves what is unsaved. */
function leaveBoardDocument(document: BoardDocument): void {
  openBoards.get(document)!.editors--
  void document.save().then(() => forgetIfDone(document))
}

/**
 * The document of a shown board; null while it loads. Its parts are read with `useSyncExternalStore`, and the viewport
 * only once: each editor has its own.
 */
export function useBoardDocument(path: string): BoardDocument | null {
  const [document, setDocument] = useState<BoardDocument | null>(null)
  useEffect(() => {
    const opened = openBoardDocument(path)
    let isLeft = false
    void opened.ready.then(() => !isLeft && setDocument(opened))
    return () => {
      isLeft = true
      leaveBoardDocument(opened)
    }
  }, [path])
  return document?.path === path ? document : null
}
