interface FolderKeys {
  kind: 'yorv-protected-folder'
  /** An ISO time. */
  protectedAt: string
  keyslot: Slots
  otherKeyslots?: Slots[]
}
interface Slots {
  password: { wrappedKeyBase64: string }
}

function parseFolderKeys(bytes: Uint8Array): FolderKeys | null {
  try {
    const keys = JSON.parse(new TextDecoder().decode(bytes)) as FolderKeys | null
    return keys?.kind === 'yorv-protected-folder' && keys.keyslot.password.wrappedKeyBase64 ? keys : null
  } catch {
    return null
  }
}

const slotsOf = ({ keyslot, otherKeyslots = [] }: FolderKeys) => [keyslot, ...otherKeyslots]

/** Returns the keys that only the second file has. */
function findMissing(known: FolderKeys, other: FolderKeys): Slots[] {
  const ids = new Set(slotsOf(known).map(({ password }) => password.wrappedKeyBase64))
  return slotsOf(other).filter(({ password }) => !ids.has(password.wrappedKeyBase64))
}

/**
 * Two devices may give a protected folder different keys, for example when one of them changes the password. Notes may be
 * locked with either, so the result holds the keys of both. The latest password is the folder's own. Returns null if one of
 * the files has no keys.
 */
export function mergeFolderKeys(local: Uint8Array, received: Uint8Array): Uint8Array | null {
  const [own, other] = [parseFolderKeys(local), parseFolderKeys(received)]
  if (!own || !other) return null
  if (findMissing(other, own).length === 0) return received
  if (findMissing(own, other).length === 0) return local
  const [kept, added] = own.protectedAt > other.protectedAt ? [own, other] : [other, own]
  const merged = { ...kept, otherKeyslots: [...(kept.otherKeyslots ?? []), ...findMissing(kept, added)] }
  return new TextEncoder().encode(JSON.stringify(merged, null, 2))
}
