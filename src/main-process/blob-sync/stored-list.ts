import type { Scope } from '../database/types.ts'

const WRITE =
  'INSERT INTO preferences (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value'

/** The text of a preference, read in the queue of the given scope. */
export async function readPreference(db: Scope, key: string): Promise<string | null> {
  const [row] = await db.query<{ value: string | null }>('SELECT value FROM preferences WHERE key = ?', [key])
  return row?.value ?? null
}

export async function writePreference(db: Scope, key: string, value: string): Promise<void> {
  await db.run(WRITE, [key, value])
}

const VAULT_LISTS = [
  'renameIntents',
  'remoteRenameApplies',
  'protectionReplacementIntents',
  'protectedBlobs',
  /** The identity of the connected folder. */
  'folder',
] as const

/** The preference in which the engine keeps one of its lists about a cloud vault. */
export const vaultListKey = (list: (typeof VAULT_LISTS)[number], remoteVaultId: string): string =>
  `sync.${list}.${remoteVaultId}`

/** Call this when a cloud vault is disconnected: the lists refer to sync state that is deleted then. */
export async function deleteVaultLists(db: Scope, remoteVaultId: string): Promise<void> {
  for (const list of VAULT_LISTS)
    await db.run('DELETE FROM preferences WHERE key = ?', [vaultListKey(list, remoteVaultId)])
}

/** Changes a list that is kept as one preference, so that two changes at a time don't lose each other. */
export function changeStoredList<Item>(
  db: Scope,
  key: string,
  parse: (stored: string | null) => Item[],
  change: (items: Item[]) => Item[],
): Promise<void> {
  return db.transaction(async (scope) => {
    const items = parse(await readPreference(scope, key))
    await writePreference(scope, key, JSON.stringify(change(items)))
  })
}
