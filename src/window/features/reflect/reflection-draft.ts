import { create } from 'zustand'
import { createSerialQueue } from '#shared/serial-queue.ts'

const REFLECTION_SAVE_DELAY_MS = 600
const REFLECTION_SAVED_SHOWN_MS = 1500

interface ReflectionState {
  text: string
  status: 'idle' | 'dirty' | 'saving' | 'saved' | 'failed'
  isLoaded: boolean
  /** The last attempt to read the note failed. Nothing may be typed then: it would replace an answer that is not seen. */
  isUnreadable: boolean
}

export interface ReflectionStorage {
  /** The answer in today's note. Throws when it can't be read. */
  load(): Promise<string>
  /** `read` is the answer that was last read or saved. False if it could not be saved. */
  save(text: string, read: string): Promise<boolean>
  onFirstSave(length: number): void
}

/** An answer that is saved a moment after the last key. */
export function createReflectionDraft({ load, save: write, onFirstSave }: ReflectionStorage) {
  const store = create<ReflectionState>(() => ({ text: '', status: 'idle', isLoaded: false, isUnreadable: false }))
  const { getState, setState } = store
  let savedText = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Loads and saves follow each other: the newest text is written last, and no load brings back an older one. */
  const inTurn = createSerialQueue()
  let wasReported = false

  /** Returns false if the text could not be saved. After a pause in the typing, the user is told that it was. */
  async function save(isPause = false): Promise<boolean> {
    clearTimeout(timer)
    const { text, isLoaded } = getState()
    if (!isLoaded) return true
    setState({ status: isPause || text !== savedText ? 'saving' : 'idle' })
    const isSaved = await inTurn(async () => {
      const isWritten = text === savedText || (await write(text, savedText))
      if (isWritten) savedText = text
      return isWritten
    })
    if (isPause && isSaved && text.trim() && !wasReported) {
      wasReported = true
      onFirstSave(text.trim().length)
    }
    // If not, the user has typed more meanwhile.
    if (getState().text === text && getState().status === 'saving') {
      setState({ status: !isSaved ? 'failed' : isPause ? 'saved' : 'idle' })
      if (isSaved && isPause) timer = setTimeout(() => setState({ status: 'idle' }), REFLECTION_SAVED_SHOWN_MS)
    }
    return isSaved
  }

  return {
    store,

    /** Also called after the note was changed elsewhere. */
    load: () =>
      inTurn(async () => {
        const text = await load().catch(() => null)
        // What is being typed stays.
        if (getState().text !== savedText) return
        if (text === null) return setState({ isLoaded: false, isUnreadable: true })
        savedText = text
        setState({ text, isLoaded: true, isUnreadable: false })
      }),

    change(text: string): void {
      clearTimeout(timer)
      setState({ text, status: 'dirty' })
      timer = setTimeout(() => void save(true), REFLECTION_SAVE_DELAY_MS)
    },

    /** Saves at once. Returns false if the text could not be saved. */
    flush: () => save(),
  }
}

export type ReflectionDraft = ReturnType<typeof createReflectionDraft>
