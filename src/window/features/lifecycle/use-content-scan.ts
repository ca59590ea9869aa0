import { useEffect, useState } from 'react'
import { taskProgressOf, type TaskProgress } from '#core/lib/index.ts'
import type { NoteRecord } from '#core/note-files/index.ts'
import { notesController } from '#core/notes/index.ts'
import { isNoteLikePath } from '#shared/paths/index.ts'

const MOST_SCANNED = 50

export interface ContentScan {
  /** The progress of the checkboxes, for notes that contain some. */
  progress: ReadonlyMap<string, TaskProgress>
  /** Paths of notes without content. */
  empty: ReadonlySet<string>
}

/** A heading alone is no content. */
export const isEmptyText = (text: string): boolean => !text.replace(/^#{1,6}(?=\s|$).*/, '').trim()

async function readNote(path: string): Promise<string | null> {
  try {
    const text = await notesController.read(path)
    if (text === null) throw new Error(`${path} is unreadable`)
    return text
  } catch (error) {
    console.warn('[lifecycleView] failed to read note for checklist progress', error)
    return null
  }
}

/** Looks into the first notes of the list. */
export function useContentScan(notes: readonly NoteRecord[] | undefined): ContentScan {
  const [scan, setScan] = useState<ContentScan>({ progress: new Map(), empty: new Set() })
  useEffect(() => {
    if (!notes) return
    let isWanted = true
    const paths = notes
      .slice(0, MOST_SCANNED)
      .map(({ path }) => path)
      .filter(isNoteLikePath)
    void Promise.all(paths.map(readNote)).then((texts) => {
      if (!isWanted) return
      const progress = new Map<string, TaskProgress>()
      const empty = new Set<string>()
      paths.forEach((path, at) => {
        const text = texts[at] ?? null
        if (text === null) return
        const tasks = taskProgressOf(text)
        if (isEmptyText(text)) empty.add(path)
        else if (tasks) progress.set(path, tasks)
      })
      setScan({ progress, empty })
    })
    return () => {
      isWanted = false
    }
  }, [notes])
  return scan
}
