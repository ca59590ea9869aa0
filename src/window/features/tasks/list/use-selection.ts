import { useState, type RefObject } from 'react'
import { useEscape } from '#core/ui/index.ts'

interface Selection {
  /** The view in which the tasks were selected. Other views show no selection. */
  scope: string
  /** In the order in which they were selected. */
  ids: ReadonlySet<string>
  /** Where a range begins. */
  anchor: string | null
}

/** The tasks that are to be changed together. Escape ends the selection, unless something is open above the list. */
export function useSelection(scope: string, list: RefObject<HTMLElement | null>, isCovered: boolean) {
  const none = { scope, ids: new Set<string>(), anchor: null }
  const [stored, setSelection] = useState<Selection>(none)
  const { ids, anchor } = stored.scope === scope ? stored : none
  const clear = () => setSelection(none)

  useEscape(list, ids.size > 0 && !isCovered, clear)

  return {
    ids,
    clear,
    toggle(id: string) {
      const next = new Set(ids)
      if (!next.delete(id)) next.add(id)
      setSelection({ scope, ids: next, anchor: id })
    },
    /** Adds everything since the last click. `visible` are the ids that a range may run over. */
    extendTo(id: string, visible: readonly string[]) {
      const [from, to] = [visible.indexOf(anchor ?? ''), visible.indexOf(id)]
      const range = visible.slice(Math.min(from, to), Math.max(from, to) + 1)
      setSelection({ scope, ids: new Set(from < 0 || to < 0 ? [id] : [...ids, ...range]), anchor: id })
    },
    /** Removes some tasks from the selection. Those that were selected meanwhile stay. */
    drop(gone: Iterable<string>) {
      const dropped = new Set(gone)
      setSelection((now) => ({ ...now, ids: new Set([...now.ids].filter((id) => !dropped.has(id))) }))
    },
    replace: (next: Iterable<string>) => setSelection({ scope, ids: new Set(next), anchor: null }),
  }
}
