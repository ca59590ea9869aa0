import { takeFreeName } from '#shared/paths/index.ts'
import { requireAppBridge } from '../runtime/bridge.ts'
import type { FsDriver } from '../runtime/files.ts'

/** Returns false if something has that path already. It stays as it is, even if it came only a moment ago. */
export async function createNoteFile(fs: Pick<FsDriver, 'exists'>, path: string, text: string): Promise<boolean> {
  // Asked first, since the write reads what it finds, and returns it.
  if (await fs.exists(path)) return false
  return 'version' in (await requireAppBridge().writeNoteText(path, text, { expected: null }))
}

export interface NewNoteFile {
  folder: string
  name: string
  suffix: string
  text: string
}

/** Creates a note under the first free one of "name", "name (1)", "name (2)" …, and returns that name. */
export const createUnderFreeName = (
  fs: Pick<FsDriver, 'exists'>,
  { folder, name, suffix, text }: NewNoteFile,
  numbered = (count: number) => `${name} (${count})`,
): Promise<string> =>
  takeFreeName(name, numbered, async (free) =>
    (await createNoteFile(fs, `${folder}/${free}${suffix}`, text)) ? free : null,
  )

/** New notes go to the inbox when there is one. */
export async function captureFolder(fs: Pick<FsDriver, 'exists'>, vaultPath: string): Promise<string> {
  const inbox = `${vaultPath}/Inbox`
  return (await fs.exists(inbox)) ? inbox : vaultPath
}
