import { useEffect, useState } from 'react'
import { isDiskAway } from '#core/note-files/index.ts'
import { useLasting } from '#core/lib/index.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { unsavedNotes, useNoteAt } from '#core/workspace/index.ts'

export const FILE_DELETED = 'The file was deleted. Type to bring it back'

const INTERVAL = 1000

/**
 * Whether another program has deleted the note, at least a second ago: some programs delete a file and write it again.
 * The list of notes can't tell, since it lacks those of excluded folders, so the disk is asked about a note that isn't
 * listed.
 */
export function useDeletedFile(path: string): boolean {
  const isListed = useNoteAt(path) !== undefined
  // Saving makes the file again.
  const isUnsaved = unsavedNotes(({ paths }) => paths.has(path))
  const [isMissing, setMissing] = useState(false)
  const isWatched = !isListed && !isUnsaved
  useEffect(() => {
    if (!isWatched) return
    let isCurrent = true
    let wasMissing = false
    async function look() {
      const isThere = await requireAppBridge().runtimeFsExists(path)
      wasMissing = !isThere && (wasMissing || !(await isDiskAway(path)))
      if (isCurrent) setMissing(wasMissing)
    }
    // A vault that can't be reached says nothing about its files.
    const lookAgain = () => void look().catch(() => {})
    lookAgain()
    const timer = setInterval(lookAgain, INTERVAL)
    return () => {
      isCurrent = false
      clearInterval(timer)
      setMissing(false)
    }
  }, [path, isWatched])
  return useLasting(isMissing, INTERVAL)
}
