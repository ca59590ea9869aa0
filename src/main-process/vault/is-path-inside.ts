import { resolve, sep } from 'node:path'

/** Compares the texts of both paths, once resolved; links are not followed. Without a root every path is inside. */
export function isPathInside(path: string, root: string | null | undefined): boolean {
  if (!root) return true
  const [inner, outer] = [resolve(path), resolve(root)]
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep)
}
