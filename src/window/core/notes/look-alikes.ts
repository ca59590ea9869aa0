import { withoutUnseenMarks } from '#shared/language/without-unseen-marks.ts'
import { pathBaseName, pathDirName } from '#shared/paths/index.ts'
import { linkName, nameKey } from '../note-files/note-names.ts'
import type { FsDriver } from '../runtime/files.ts'
import { vaultTree } from '../workspace/vault-tree.ts'

const seenName = (path: string) => withoutUnseenMarks(linkName(pathBaseName(path)).normalize('NFC'))

/**
 * Other programs create notes with invisible marks in their names. A new note must not look like one of them, and only
 * the window's list finds them without reading the whole folder.
 */
export const withLookAlikes = (fs: FsDriver): FsDriver => ({
  ...fs,
  lookAlikes(path) {
    const namesakes = vaultTree.getState().index?.names.filesNamed(nameKey(pathBaseName(path))) ?? []
    return namesakes
      .map((file) => file.path)
      .filter((other) => pathDirName(other) === pathDirName(path) && seenName(other) === seenName(path))
  },
})
