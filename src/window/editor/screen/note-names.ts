import { appStore, vaultTree } from '#core/workspace/index.ts'

/** The names of the links that lead somewhere; none as long as nobody can tell. */
export function getNoteNames() {
  const { index, isComplete } = vaultTree.getState()
  return isComplete ? index?.names : undefined
}

export const findNoteByName = (name: string) => vaultTree.getState().index?.names.find(name) ?? null

/** The file that a drawing's link names, also one that isn't there yet. */
export function resolveWikilinkTarget(name: string, currentPath: string | null): { path: string } | undefined {
  const { vaultPath, notes } = appStore.getState()
  if (!vaultPath) return undefined
  const wanted = name.toLowerCase()
  const found = notes.find(({ path, isDirectory }) => !isDirectory && path.toLowerCase().endsWith(`/${wanted}`))
  const folder = currentPath?.slice(0, currentPath.lastIndexOf('/')) ?? vaultPath
  return { path: found?.path ?? `${folder}/${name}` }
}
