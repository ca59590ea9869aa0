import { forwardSlashPath } from '#shared/paths/index.ts'
import { tagModel } from './tag-model.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { openEditorRegistry } from '../note-files/open-editor-registry.ts'

/** Puts the tag at the end of the note, into its last line when that is one of tags. */
export function addTagToText(text: string, tag: string): string {
  const mark = `#${tag}`
  if (text.includes(mark)) return text
  const trimmed = text.trimEnd()
  const lastLine = trimmed.slice(trimmed.lastIndexOf('\n') + 1)
  return /^#\S/.test(lastLine) ? `${trimmed} ${mark}\n` : `${trimmed}\n\n${mark}\n`
}

export const ConfirmAutoTagService = {
  /** The confirmation counts even when the tag cannot be written into the note. */
  async call(db: RuntimeDatabase, fs: FsDriver, path: string, tag: string): Promise<void> {
    await tagModel.confirmAutoTag(db, path, tag)
    try {
      // The note is usually open; what is typed there must be saved before, or it would overwrite the tag.
      await openEditorRegistry.run(async () => {
        const text = await fs.readFile(path)
        const tagged = addTagToText(text, tag)
        if (tagged !== text) await fs.writeFile(path, tagged)
      }, forwardSlashPath(path))
    } catch (error) {
      console.error('[ConfirmAutoTagService] failed to write tag to file:', error)
    }
  },
}
