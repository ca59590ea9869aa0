import { create } from 'zustand'
import {
  collectionsController,
  type CollectionDefinition,
  type CollectionEntry,
  type CollectionField,
  type CollectionLookupResult,
} from '#core/collections/index.ts'
import { finishBeforeLeaving } from '#core/lib/finish-before-leaving.ts'
import { createTitleSearch } from './title-search.ts'

interface QuickAddOptions {
  onAdded(name: string): void
  onError(error: unknown): void
}

interface QuickAdd {
  text: string
  results: readonly CollectionLookupResult[]
  /** Why the catalogue gave no answer. */
  error?: string
  isSearching: boolean
  /** The marked row: a result, or the row after them that adds the name alone. */
  active: number
  /** Enter was pressed during a search, so its best match will be added. */
  isWaiting: boolean
  isAdding: boolean
  isAdded: boolean
  /** What the last one to be added is already there as. */
  duplicate: CollectionEntry | null
  /** The option of each quick field. */
  chosen: Readonly<Record<string, string | undefined>>

  setText(text: string): void
  choose(field: string, option: string): void
  setActive(row: number): void
  move(step: 1 | -1): void
  enter(): void
  /** A result, or null for the name alone. */
  add(result: CollectionLookupResult | null): Promise<void>
  /**
   * Answers that are still to come are ignored. If Enter was pressed during the search, the name alone is added. Resolves
   * once that is done.
   */
  close(): Promise<void> | undefined
}

/** Fields that are chosen while an entry is being added. */
export const quickFields = ({ fields }: CollectionDefinition): CollectionField[] =>
  fields.filter(({ quick, type }) => quick && type === 'choice')

/** What happens in the dialog that adds entries; each dialog has its own. */
export function createQuickAdd(definition: CollectionDefinition, { onAdded, onError }: QuickAddOptions) {
  let adding: Promise<void> | undefined
  return create<QuickAdd>((set, get) => {
    const { search, stop } = createTitleSearch(definition, ({ results, error }) => {
      const { isWaiting } = get()
      set({ results, error, isSearching: false, active: 0, isWaiting: false })
      if (isWaiting) void get().add(results[0] ?? null)
    })

    return {
      text: '',
      results: [],
      isSearching: false,
      active: 0,
      isWaiting: false,
      isAdding: false,
      isAdded: false,
      duplicate: null,
      chosen: Object.fromEntries(quickFields(definition).map(({ key, options }) => [key, options?.[0]])),

      setText(text) {
        const isSearching = search(text)
        set({ text, isSearching, duplicate: null, error: undefined })
        if (!isSearching) set({ results: [], active: 0, isWaiting: false })
      },
      choose: (field, option) => set(({ chosen }) => ({ chosen: { ...chosen, [field]: option } })),
      setActive: (active) => set({ active }),
      move: (step) =>
        set(({ active, results, text }) => {
          const last = results.length - (text.trim() ? 0 : 1)
          return { active: Math.max(0, Math.min(last, active + step)) }
        }),
      enter() {
        const { isSearching, results, active } = get()
        if (isSearching) set({ isWaiting: true })
        else void get().add(results[active] ?? null)
      },
      async add(result) {
        const name = result?.name ?? get().text.trim()
        if (!name || get().isAdding) return
        set({ isAdding: true })
        adding = finishBeforeLeaving(addNote(name, result))
        await adding
      },
      close() {
        stop()
        if (get().isWaiting) void get().add(null)
        set({ isSearching: false, isWaiting: false })
        return adding
      },
    }

    async function addNote(name: string, result: CollectionLookupResult | null): Promise<void> {
      try {
        const added = await collectionsController.addEntry(
          definition,
          collectionsController.draftFrom(definition, result, name, get().chosen),
          {
            coverUrl: result?.coverUrl,
            source: result ? 'search' : 'manual',
            existing: await collectionsController.loadEntries(definition),
          },
        )
        if (added.status === 'duplicate') return set({ duplicate: added.entry })
        set({ isAdded: true })
        onAdded(name)
      } catch (error) {
        onError(error)
      } finally {
        set({ isAdding: false })
      }
    }
  })
}
