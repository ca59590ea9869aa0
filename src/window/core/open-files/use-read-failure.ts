import { useEffect, useState } from 'react'
import { type FileTrouble, fileTrouble } from '#shared/files/index.ts'
import { isDiskAway } from '../note-files/disk-away.ts'
import { requireAppBridge } from '../runtime/index.ts'

const GONE = 'The vault folder is gone'
const FAILING = 'Its disk reports an error'
const REASONS: Record<FileTrouble, string | null> = {
  missing: null,
  'vault gone': GONE,
  'disk away': 'Its disk is not connected',
  'disk silent': "Its disk doesn't answer",
  'disk failing': FAILING,
  'disk full': FAILING,
  'no permission': "You don't have permission to read this file",
  locked: 'It is locked',
  other: FAILING,
}

async function whyUnreadable(path: string): Promise<string | null> {
  try {
    const isMissing = (await requireAppBridge().readNoteText(path, {})) === null
    return isMissing && (await isDiskAway(path)) ? GONE : null
  } catch (error) {
    return REASONS[fileTrouble(error)]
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
