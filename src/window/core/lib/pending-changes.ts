import { useMemo } from 'react'
import { create } from 'zustand'

type Change<State> = (state: State) => State

/**
 * The user's own changes that are still on their way to the disk. Whatever is read meanwhile may not have them yet, so
 * screens show it with these changes, and the next change begins with what is shown. A change may be applied to a state
 * that has it already.
 */
export function createPendingChanges<Key, State>() {
  const useChanges = create<ReadonlyMap<Key, readonly Change<State>[]>>(() => new Map())

  /** Returns a function that takes the changes back. */
  function add(given: Iterable<readonly [Key, Change<State>]>): () => void {
    const added = [...given]
    const update = (change: (waiting: readonly Change<State>[], one: Change<State>) => readonly Change<State>[]) => {
      const changes = new Map(useChanges.getState())
      for (const [key, one] of added) {
        const waiting = change(changes.get(key) ?? [], one)
        if (waiting.length) changes.set(key, waiting)
        else changes.delete(key)
      }
      useChanges.setState(changes, true)
    }
    update((waiting, one) => [...waiting, one])
    return () => update((waiting, one) => waiting.filter((other) => other !== one))
  }

  const apply = (changes: readonly Change<State>[] = [], state: State): State =>
    changes.reduce((now, change) => change(now), state)

  return {
    add,
    has: (key: Key): boolean => useChanges.getState().has(key),
    applyTo: (key: Key, state: State): State => apply(useChanges.getState().get(key), state),
    /** Does the same for a component, which is rendered again when changes come or go. */
    useApplied(key: Key, state: State): State {
      const changes = useChanges((all) => all.get(key))
      return useMemo(() => apply(changes, state), [changes, state])
    },
  }
}
