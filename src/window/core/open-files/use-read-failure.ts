import { useEffect, useState } from 'react'
import { errorCode } from '#shared/result.ts'
import { requireAppBridge } from '../runtime/index.ts'

const isDenied = (error: unknown) => ['EACCES', 'EPERM'].includes(errorCode(error) ?? '')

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
      .catch((error: unknown) => {
        const text = isDenied(error) ? "You don't have permission to read this file" : 'Its disk reports an error'
        setFailure({ path, text })
      })
  }, [path])
  return failure?.path === path ? failure.text : null
}
