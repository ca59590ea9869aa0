import { useEffect, useEffectEvent, useState } from 'react'
import { vaultFileEvents } from './vault-file-events.ts'

type Listing = ReturnType<typeof vaultFileEvents.scanVault>

/** A large vault takes long to list, and several parts of the window ask at once. */
let listing: { path: string; entries: Listing } | null = null

function list(path: string): Listing {
  if (listing?.path === path) return listing.entries
  const asked = { path, entries: vaultFileEvents.scanVault(path) }
  listing = asked
  const end = () => {
    if (listing === asked) listing = null
  }
  asked.entries.then(end, end)
  return asked.entries
}

/**
 * For a window that knows no notes: whether the vault's folder has files that are `meant`, or else the notes are still
 * being loaded. Null until the folder was read.
 */
export function useVaultHolds(path: string | null, isMeant: (path: string) => boolean = () => true): boolean | null {
  const [found, setFound] = useState<{ path: string; holds: boolean } | null>(null)
  const follow = useEffectEvent((entries: Awaited<Listing>, of: string) =>
    setFound({ path: of, holds: entries.some((entry) => isMeant(entry.path)) }),
  )
  useEffect(() => {
    if (path === null) return
    let isLate = false
    list(path).then(
      (entries) => isLate || follow(entries, path),
      () => {},
    )
    return () => {
      isLate = true
    }
  }, [path])
  return found !== null && found.path === path ? found.holds : null
}
