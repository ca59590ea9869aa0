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
