import { attachmentFolderFor } from '#shared/paths/index.ts'
import type { Context } from './context.ts'

/**
 * Returns the folders for attachments and covers. They are computed at each call, since the user may switch to another
 * vault.
 */
export function createAttachmentPaths({ getVaultPath, getSetting }: Pick<Context, 'getVaultPath' | 'getSetting'>) {
  const vaultOr = (message: string) => {
    const vault = getVaultPath()
    if (!vault) throw new Error(message)
    return vault
  }
  return {
    /** Copies under names of their own, which only the index knows. */
    attachmentsDir: (vault = vaultOr('No vault selected')) => `${vault}/.yorv/attachments`,
    /** Pictures that a note shows, as ordinary files of the vault. */
    attachmentDir: (notePath?: string) =>
      attachmentFolderFor(
        vaultOr('No vault configured'),
        getSetting('files.attachmentFolder', 'vault'),
        notePath,
        getSetting('files.attachmentSubfolder', 'assets'),
      ),
    coversDir: () => `${vaultOr('No vault configured')}/.yorv/covers`,
  }
}
