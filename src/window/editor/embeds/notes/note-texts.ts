import type { Text } from '@codemirror/state'
import { notesController } from '#core/notes/index.ts'
import { appStore, isUnlocked } from '#core/workspace/index.ts'
import { docOf } from '#editor/dialect/index.ts'
import { onNoteChanged } from '#core/open-files/index.ts'
import { StoredText } from '#shared/notes/index.ts'

const KEPT_MS = 10_000
const MOST = 40

interface Read {
  doc: Promise<Text | null>
  at: number
}

const reads = new Map<string, Read>()
let isFollowing = false

/** Returns the text of another note, or null if the note doesn't exist. All embeds of the note share one read. */
export function readNoteCached(path: string): Promise<Text | null> {
  if (!isFollowing) {
    isFollowing = true
    onNoteChanged((note) => void reads.delete(note.path))
    appStore.subscribe(({ unlockedProtectedRoots }, before) => {
      if (unlockedProtectedRoots === before.unlockedProtectedRoots) return
      for (const path of reads.keys()) if (!isUnlocked(path, unlockedProtectedRoots)) reads.delete(path)
    })
  }
  const known = reads.get(path)
  const now = Date.now()
  if (known && now - known.at < KEPT_MS) return known.doc
  reads.delete(path)
  const [first] = reads.keys()
  if (reads.size >= MOST) reads.delete(first!)
  const doc = notesController.read(path).then((text) => (text === null ? null : docOf(new StoredText(text).text)))
  reads.set(path, { doc, at: now })
  doc.catch(() => reads.delete(path))
  return doc
}
