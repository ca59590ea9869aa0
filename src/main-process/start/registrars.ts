import { registerAiIpc } from '../assistant/index.ts'
import { registerAttachmentHandlers } from '../attachments/index.ts'
import { registerCronIpc } from '../automations/index.ts'
import { registerSyncService } from '../blob-sync/index.ts'
import { registerConnectorIpc } from '../connectors/index.ts'
import { registerDigestHandlers } from '../digest/index.ts'
import { registerIndexingHandlers, registerPurgeTasksHandler } from '../indexing/index.ts'
import { registerLocalModelHandlers } from '../local-models/index.ts'
import { registerRuntimeBridge } from '../runtime/index.ts'
import { registerWindowHandlers } from '../shell/window-channels.ts'
import { registerContextMenuHandlers } from '../shell/context-menus.ts'
import { registerUpdateHandlers } from '../shell/updates.ts'
import { registerFoundationHost } from '../sync-host/channels.ts'
import { registerUrlMetadataHandler } from '../url-metadata/index.ts'
import { registerVaultFileHandlers } from '../vault/channels/index.ts'
import { registerFindInFilesHandlers } from '../vault/find/index.ts'
import { registerObsidianImportHandlers } from '../vault/notes/index.ts'
import { registerFileWatcherHandlers } from '../vault/watcher/index.ts'
import type { Context } from './context.ts'
import { registerStartHandlers } from './start-channels.ts'

/** Each registers all of its channels at once, in this order, before a page may ask. */
export const registrars: ((context: Context) => void)[] = [
  registerFindInFilesHandlers,
  ({ channels, settings, settingsSync }) => {
    settings.registerSettingsIpc(channels, settingsSync.settingsSaved)
    settingsSync.seed()
  },
  registerFileWatcherHandlers,
  registerIndexingHandlers,
  registerPurgeTasksHandler,
  registerRuntimeBridge,
  registerFoundationHost,
  registerAiIpc,
  registerUrlMetadataHandler,
  registerSyncService,
  registerVaultFileHandlers,
  registerWindowHandlers,
  registerLocalModelHandlers,
  registerDigestHandlers,
  registerContextMenuHandlers,
  registerAttachmentHandlers,
  registerObsidianImportHandlers,
  registerConnectorIpc,
  registerCronIpc,
  registerUpdateHandlers,
  registerStartHandlers,
]
