import { useEffect, useState } from 'react'
import { DISK_AWAY } from '#shared/notes/index.ts'
import { errorCode } from '#shared/result.ts'
import { requireAppBridge } from '../runtime/index.ts'

function whyUnreadable(error: unknown): string {
  const code = errorCode(error)
  if (code === DISK_AWAY) return 'Its disk is not connected'
  return code === 'EACCES' || code === 'EPERM'
    ? "You don't have permission to read this file"
    : 'Its disk reports an error'
}

/**
 * Why a file can't be read, since whoever has tried often doesn't know. Null if the file is gone, or if there is nothing
 * to ask.
 */
export function useReadFailure(path: string | null): string | null {
  const [failure, setFailure] = useState<{ path: string; text: string }>()
  useEffect(() => {
    if (path === null) return
    requireAppBridge()
      .readNoteText(path, {})
      .catch((error: unknown) => setFailure({ path, text: whyUnreadable(error) }))
  }, [path])
  return failure?.path === path ? failure.text : null
}
