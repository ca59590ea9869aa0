import { join } from 'node:path'
import type { Context } from './context.ts'
import { createLockedFileApi, keepInnerDisks, prepareDisk } from './files/index.ts'
import { registerFindInFilesHandlers } from './find/index.ts'
import { registerObsidianImportHandlers } from './notes/index.ts'
import { createProtectionSessions, type ProtectionSessions } from './protection/index.ts'
import { createUnsavedTexts, registerUnsavedTextHandlers, type UnsavedTexts } from './unsaved-texts/index.ts'

/** For other subjects that change files of the vault. */
export interface VaultServices {
  protection: ProtectionSessions
  /** The old paths of renames that are running, with forward slashes. The watcher doesn't report them. */
  pendingRenames: Set<string>
  unsavedTexts: UnsavedTexts
}

export function createVaultSubject(context: Context) {
  prepareDisk(context.getVaultPath())
  keepInnerDisks(join(context.dataFolder, 'inner-disks.json'))
  const protection = createProtectionSessions(createLockedFileApi(), context.getVaultPath)
  const services: VaultServices = {
    protection,
    pendingRenames: new Set(),
    unsavedTexts: createUnsavedTexts(join(context.dataFolder, 'unsaved-texts'), protection),
  }

  registerUnsavedTextHandlers({ ...context, ...services })
  registerFindInFilesHandlers(context)
  registerObsidianImportHandlers(context)
  return services
}
