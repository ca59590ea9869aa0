import { registerAttachmentHandlers } from '../attachments/index.ts'
import { registerIndexingHandlers, registerPurgeTasksHandler } from '../indexing/index.ts'
import { registerRuntimeBridge } from '../runtime/index.ts'
import { registerWindowHandlers } from '../shell/window-channels.ts'
import { registerContextMenuHandlers } from '../shell/context-menus.ts'
import { registerVaultFileHandlers } from '../vault/channels/index.ts'
import { registerFindInFilesHandlers } from '../vault/find/index.ts'
import { registerObsidianImportHandlers } from '../vault/notes/index.ts'
import { registerFileWatcherHandlers } from '../vault/watcher/index.ts'
import type { Context } from './context.ts'
import { registerStartHandlers } from './start-channels.ts'

/** Each registers all of its channels at once, in this order, before a page may ask. */
export const registrars: ((context: Context) => void)[] = [
  registerFindInFilesHandlers,
  ({ channels, settings }) => settings.registerSettingsIpc(channels),
  registerFileWatcherHandlers,
  registerIndexingHandlers,
  registerPurgeTasksHandler,
  registerRuntimeBridge,
  registerVaultFileHandlers,
  registerWindowHandlers,
  registerContextMenuHandlers,
  registerAttachmentHandlers,
  registerObsidianImportHandlers,
  registerStartHandlers,
]
