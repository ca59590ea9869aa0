import { attachmentFolderFor } from '#shared/paths/index.ts'
import type { Context } from './context.ts'

/** Where the vault keeps what belongs to its notes. The folders are named when asked for: the vault may change. */
export function createAttachmentPaths({ getVaultPath, getSetting }: Pick<Context, 'getVaultPath' | 'getSetting'>) {
  const vaultOr = (message: string) => {
    const vault = getVaultPath()
    if (!vault) throw new Error(message)
    return vault
  }
  return {
    /** Copies under names of their own, which only the index knows. */
    attachmentsDir: () => `${vaultOr('No vault selected')}/.yorv/attachments`,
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
