import { create } from 'zustand'
import type { ScratchpadEntry } from './scratchpad-repository.ts'

export type ScratchpadMode = 'compact' | 'expanded'

export interface ScratchpadState {
  mode: ScratchpadMode
  /** Newest first, as far as they are loaded. */
  entries: ScratchpadEntry[]
  isLoading: boolean
  /** The number of all stored entries. */
  totalCount: number
}

export interface ScratchpadStore {
  scratchpad: ScratchpadState
  setMode(mode: ScratchpadMode): void
  setEntries(entries: ScratchpadEntry[], total?: number): void
  appendEntries(entries: ScratchpadEntry[], total?: number): void
  prependEntry(entry: ScratchpadEntry): void
  removeEntry(id: number): void
  markPromoted(id: number, path: string): void
  setLoading(isLoading: boolean): void
}

export const createScratchpadStore = () =>
  create<ScratchpadStore>((set) => {
    const change = (changes: (state: ScratchpadState) => Partial<ScratchpadState>) =>
      set(({ scratchpad }) => ({ scratchpad: { ...scratchpad, ...changes(scratchpad) } }))
    return {
      scratchpad: { mode: 'compact', entries: [], isLoading: false, totalCount: 0 },
      setMode: (mode) => change(() => ({ mode })),
      setEntries: (entries, total) => change(({ totalCount }) => ({ entries, totalCount: total ?? totalCount })),
      appendEntries: (added, total) =>
        change(({ entries, totalCount }) => ({ entries: [...entries, ...added], totalCount: total ?? totalCount })),
      prependEntry: (entry) =>
        change(({ entries, totalCount }) => ({ entries: [entry, ...entries], totalCount: totalCount + 1 })),
      removeEntry: (id) =>
        change(({ entries, totalCount }) => ({
          entries: entries.filter((entry) => entry.id !== id),
          totalCount: Math.max(0, totalCount - 1),
        })),
      markPromoted: (id, path) =>
        change(({ entries }) => ({
          entries: entries.map((entry) => (entry.id === id ? { ...entry, promoted_to: path } : entry)),
        })),
      setLoading: (isLoading) => change(() => ({ isLoading })),
    }
  })

export const scratchpadStore = createScratchpadStore()
