import { useEffect, useState } from 'react'
import { fileTrouble, TROUBLE_TEXTS } from '#shared/files/index.ts'
import { isDiskAway } from '../note-files/disk-away.ts'
import { requireAppBridge } from '../runtime/index.ts'

async function whyUnreadable(path: string): Promise<string | null> {
  try {
    const isMissing = (await requireAppBridge().readNoteText(path, {})) === null
    return isMissing && (await isDiskAway(path)) ? TROUBLE_TEXTS['vault gone'] : null
  } catch (error) {
    const trouble = fileTrouble(error)
    return trouble === 'missing' ? null : TROUBLE_TEXTS[trouble]
  }
}

/**
 * Why a file can't be read, since whoever has tried often doesn't know. Null if the file is gone, or if there is nothing
 * to ask. Empty until this is known.
 */
export function useReadFailure(path: string | null): string | null {
  const [failure, setFailure] = useState<{ path: string; text: string | null }>()
  useEffect(() => {
    if (path !== null) void whyUnreadable(path).then((text) => setFailure({ path, text }))
  }, [path])
  if (path === null) return null
  return failure?.path === path ? failure.text : ''
}
