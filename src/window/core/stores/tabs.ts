export interface TabsState {
  /** Paths of the open notes, as they stand side by side. */
  open: string[]
  active: string | null
  /** Notes as they were visited, and where in that list the user is. */
  visited: string[]
  at: number
}

export const noTabs: TabsState = { open: [], active: null, visited: [], at: -1 }

const remembered = 50

/** `beside` opens a new tab; otherwise the note takes the place of the active one. */
export function openTab(tabs: TabsState, path: string, beside = false): TabsState {
  if (path === tabs.active) return tabs
  const visited = [...tabs.visited.slice(0, tabs.at + 1), path].slice(-remembered)
  const next = { active: path, visited, at: visited.length - 1 }
  if (tabs.open.includes(path)) return { ...next, open: tabs.open }
  const place = tabs.active ? tabs.open.indexOf(tabs.active) : -1
  return { ...next, open: tabs.open.toSpliced(beside ? place + 1 : Math.max(place, 0), beside || place < 0 ? 0 : 1, path) }
}

/** The neighbour takes over. */
export function closeTab(tabs: TabsState, path: string): TabsState {
  const place = tabs.open.indexOf(path)
  if (place < 0) return tabs
  const open = tabs.open.toSpliced(place, 1)
  if (path !== tabs.active) return { ...tabs, open }
  const active = open[place] ?? open[place - 1] ?? null
  return active ? openTab({ ...tabs, open }, active) : { ...tabs, open, active }
}

/** Back or forth through the visited notes, as far as they are still there. */
export function stepTab(tabs: TabsState, step: 1 | -1, exists: (path: string) => boolean): TabsState {
  const at = stepTarget(tabs, step, exists)
  if (at < 0) return tabs
  const path = tabs.visited[at]!
  return { ...openTab(tabs, path), visited: tabs.visited, at }
}

export function stepTarget(tabs: TabsState, step: 1 | -1, exists: (path: string) => boolean): number {
  for (let at = tabs.at + step; at >= 0 && at < tabs.visited.length; at += step)
    if (tabs.visited[at] !== tabs.active && exists(tabs.visited[at]!)) return at
  return -1
}

/** A note or folder has moved; `newPath` null when it is gone. */
export function moveTabs(tabs: TabsState, oldPath: string, newPath: string | null): TabsState {
  const touched = (path: string) => path === oldPath || path.startsWith(`${oldPath}/`)
  if (newPath === null) return tabs.open.filter(touched).reduce(closeTab, tabs)
  const move = (path: string) => (touched(path) ? newPath + path.slice(oldPath.length) : path)
  return { ...tabs, open: tabs.open.map(move), visited: tabs.visited.map(move), active: tabs.active && move(tabs.active) }
}
