import { appStore, vaultTree } from '#core/stores/index.ts'

let names: ReadonlySet<string> = new Set()
let version = -1

/** The vault's notes, lower-cased and without their ending: these links lead somewhere. */
export function getNoteNames(): ReadonlySet<string> {
  // A saved note changes the list, but not the names in it.
  const current = vaultTree.getState().version
  if (current === version) return names
  version = current
  names = new Set()
  const found = names as Set<string>
  for (const { path, isDirectory } of appStore.getState().notes) {
    if (!isDirectory) found.add(path.slice(path.lastIndexOf('/') + 1).toLowerCase().replace(/\.(?:md|markdown)$/, ''))
  }
  return names
}

export const findNoteByName = (name: string) => vaultTree.getState().index?.findNamed(name) ?? null

/** The file that a drawing's link names, also one that isn't there yet. */
export function resolveWikilinkTarget(name: string, currentPath: string | null): { path: string } | undefined {
  const { vaultPath, notes } = appStore.getState()
  if (!vaultPath) return undefined
  const wanted = name.toLowerCase()
  const found = notes.find(({ path, isDirectory }) => !isDirectory && path.toLowerCase().endsWith(`/${wanted}`))
  const folder = currentPath?.slice(0, currentPath.lastIndexOf('/')) ?? vaultPath
  return { path: found?.path ?? `${folder}/${name}` }
}
