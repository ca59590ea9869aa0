import { readFile } from 'node:fs/promises'
import { createLocalFileSystem } from './local-file-system.ts'
import { withLockedFileAccess } from './locked-access.ts'

const files = createLocalFileSystem()

/**
 * Changes a note's text under its lock, so that no save falls between reading and writing. An edit that gives null
 * leaves the file alone.
 */
export async function editNote(path: string, edit: (text: string) => string | null): Promise<void> {
  await withLockedFileAccess([path], async () => {
    const bytes = await readFile(path)
    const text = bytes.toString('utf8')
    const changed = edit(text)
    if (changed === null || changed === text) return
    // Written back, text of another encoding would lose every letter that is not ASCII.
    if (!Buffer.from(text).equals(bytes)) throw new Error('The file is not UTF-8 text')
    await files.writeFile(path, changed)
  })
}
