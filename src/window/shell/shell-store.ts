import { create } from 'zustand'

interface ShellState {
  /** The note whose name is being written at the head of the page. */
  naming: string | null
  /** The file whose row in the tree has become a field. */
  renaming: string | null
  searching: boolean
  /** Grows when somebody asks for the search field again. */
  searchAsked: number
}

export const useShell = create<ShellState>(() => ({ naming: null, renaming: null, searching: false, searchAsked: 0 }))
