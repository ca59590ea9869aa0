import { resolve, sep } from 'node:path'

/** Compares the resolved paths as texts, without following links. Without a root, every path counts as inside. */
export function isPathInside(path: string, root: string | null | undefined): boolean {
  if (!root) return true
  const [inner, outer] = [resolve(path), resolve(root)]
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep)
}
