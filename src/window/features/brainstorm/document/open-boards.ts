import { useEffect, useState } from 'react'
import { createFileSessions } from '#core/open-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { BoardDocument } from './board-document.ts'

const boards = createFileSessions({
  thing: 'board',
  isShared: true,
  create: (path, ports) => new BoardDocument(path, ports, () => appStore.getState().vaultPath),
  onEnd: (board) => board.end(),
})

/**
 * The document of a shown board; null while it loads. Its parts are read with `useSyncExternalStore`, and the viewport
 * only once: each editor has its own.
 */
export function useBoardDocument(path: string): BoardDocument | null {
  const [document, setDocument] = useState<BoardDocument | null>(null)
  useEffect(() => {
    const opened = boards.join(path)
    let isLeft = false
    void opened.ready.then(() => !isLeft && setDocument(opened))
    return () => {
      isLeft = true
      boards.leave(opened)
    }
  }, [path])
  return document?.path === path ? document : null
}
