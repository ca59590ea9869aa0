import {
  forwardSlashPath,
  isAtOrBelow,
  pathAfterMove,
  stripLockedSuffix,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import type { BrainstormRef } from './board.ts'

type VaultPath = string | null | undefined

/** On any system: a board may come from another one. */
const OUTSIDE = /^(?:[a-z]:\/|\/\/|\/(?:Users|Volumes|private|var|tmp|home|opt|Applications|mnt|media|srv|root|run)\/)/
const DRIVE = /^[A-Z]:\//

const isOutsideAbsolutePath = (path: string) => OUTSIDE.test(path) || DRIVE.test(path)
const cleanVault = (vault: string) => withoutClosingSlashes(forwardSlashPath(vault))
const withSlash = (path: string) => `/${path.replace(/^\/+/, '')}`

/** What stands behind the vault in the path; null for one that is not in it. */
function insideVault(path: string, vault: VaultPath): string | null {
  if (!vault) return null
  const root = cleanVault(vault)
  return isAtOrBelow(path, root) ? path.slice(root.length) || '/' : null
}

/** "/Notes/a.md" for a path in the vault or relative to it, null for any other. */
export function toVaultRefPath(given: string | null | undefined, vault: VaultPath): string | null {
  if (!given) return null
  const path = forwardSlashPath(given)
  return insideVault(path, vault) ?? (isOutsideAbsolutePath(path) ? null : withSlash(path))
}

/** The absolute path that a card points at. */
export function resolveBoardRef(ref: BrainstormRef | undefined, vault: VaultPath): string | null {
  const inVault = ref?.vaultPath || toVaultRefPath(ref?.path, vault)
  if (!inVault || !vault) return ref?.vaultPath || ref?.path || null
  return cleanVault(vault) + withSlash(forwardSlashPath(inVault))
}

export function vaultPathRef(path: string, vault: VaultPath): BrainstormRef {
  const vaultPath = toVaultRefPath(path, vault)
  return vaultPath ? { vaultPath } : { path }
}

/** Returns the reference in the form that boards store, or undefined if it refers to nothing. */
export function normalizeBoardRef(ref: BrainstormRef | undefined, vault: VaultPath): BrainstormRef | undefined {
  if (!ref) return undefined
  const { vaultPath: stored, path, attachmentId, url } = ref
  const inVault = stored && forwardSlashPath(stored)
  const normalized: BrainstormRef = {
    ...(inVault ? { vaultPath: insideVault(inVault, vault) ?? withSlash(inVault) } : path && vaultPathRef(path, vault)),
    ...(attachmentId && { attachmentId }),
    ...(url && { url }),
  }
  return Object.keys(normalized).length ? normalized : undefined
}

/** What a card's reference says after a move. It goes on naming a file as it did before the file was protected. */
export function refPathAfterMove(path: string, from: string, to: string): string {
  const plain = stripLockedSuffix(path)
  return pathAfterMove(plain, stripLockedSuffix(from), stripLockedSuffix(to)) + path.slice(plain.length)
}
