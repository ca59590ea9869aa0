import { pathIdentityKey } from '#shared/paths/index.ts'
import { measureOf } from './item-versions.ts'
import { type InspectedCase, versionId } from './review-case.ts'
import { isSameContent } from './vault-files.ts'

/**
 * Where a version with this path goes: one that has not moved since the common version follows a rename here. A file
 * keeps its spelling when the version differs only in that.
 */
export function placeOf({ metadata: { item }, versions, spelled }: InspectedCase, path: string): string {
  const [base, current] = [item?.base, item?.current].map((one) => one && versions.get(versionId(one))?.header?.path)
  const hasStayed = base && pathIdentityKey(path) === pathIdentityKey(base)
  return spelled((hasStayed && current) || path)
}

/** Returns the paths of the item's files that the chosen version replaces. */
export function pathsToClear({ metadata, versions, guards, spelled }: InspectedCase): string[] {
  const { item, intent, previousResolutions } = metadata
  const holds = (path: string, version: Parameters<typeof versionId>[0]) => {
    const before = guards.find((guard) => guard.path === spelled(path))?.before
    const header = versions.get(versionId(version))?.header
    const current = before && versions.get(versionId(before))?.header
    return Boolean(header && current && isSameContent(measureOf(header), measureOf(current)))
  }
  const paths = new Set<string>()
  const add = (path: string | null | undefined) => path && paths.add(spelled(path))
  const currentPath = item && versions.get(versionId(item.current))?.header?.path
  add(currentPath)
  // What lies there after the file has moved is another one.
  const hasMoved =
    currentPath && intent.sourcePath && pathIdentityKey(currentPath) !== pathIdentityKey(intent.sourcePath)
  if (!hasMoved) add(intent.sourcePath)
  const received = versions.get(versionId(intent.incoming))?.header?.path
  if (received && holds(received, intent.incoming)) add(received)
  for (const { plan } of previousResolutions) {
    for (const { path, after } of plan.changes) if (after?.kind === 'put' && holds(path, after)) add(path)
  }
  return [...paths]
}
