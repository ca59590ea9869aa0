import { sharedBindingLease } from '#shared/sync/service/index.ts'
import { createAISubject, createToolServerSubject } from '../ai/index.ts'
import { registerAttachmentHandlers } from '../attachments/index.ts'
import { createAutomationsSubject } from '../automations/index.ts'
import { registerSyncService } from '../blob-sync/index.ts'
import { registerCollectionsIpc } from '../catalogue/index.ts'
import { createConnectorsSubject } from '../connectors/index.ts'
import { getTransactionScope } from '../database/index.ts'
import { createDigestSubject } from '../digest/index.ts'
import { createLocalModelsSubject } from '../local-models/index.ts'
import { createNoticesSubject } from '../notices/index.ts'
import { moveNamedPaths, registerRuntimeBridge } from '../runtime/index.ts'
import { createSettingsSubject } from '../settings/index.ts'
import { registerFoundationHost } from '../sync-host/channels.ts'
import { createSyncProjections } from '../sync-host/projections/index.ts'
import { registerUrlMetadataHandler } from '../url-metadata/index.ts'
import { createVaultSubject } from '../vault/index.ts'
import { createWatcherSubject } from '../watcher/index.ts'
import type { Core } from './core.ts'

/**
 * Everything the main process does beside its core, built before a page may ask. A new subject is a line of the list:
 * they start in its order, and stop in reverse. One whose services others need gets a name above it.
 */
export function createSubjects({
  version,
  context,
  vaultChoice,
  settings,
  getRemoteVaultId,
  telemetry,
  indexing,
}: Core) {
  const syncHost = registerFoundationHost(context)
  sharedBindingLease.installAdmission(syncHost.admitOtherEngine)
  const projections = createSyncProjections({
    ...context,
    ...syncHost,
    settings,
    moveNamedPaths: (from, to) => moveNamedPaths({ ...context, settings }, from, to),
  })
  const vault = createVaultSubject(context)
  const runtime = registerRuntimeBridge({ ...context, ...projections, ...vault, settings })
  const watcher = createWatcherSubject({ ...context, ...vault })
  const isVaultShared = async () => getRemoteVaultId() !== null || projections.isVaultConnected()
  const attachments = registerAttachmentHandlers({ ...context, ...vault, ...watcher, isVaultShared })
  const followers = [vault.unsavedTexts, attachments.unfinishedRecordings]
  vaultChoice.registerChannels({ ...context, ...runtime, followers })
  const connectors = createConnectorsSubject(context)
  const digest = createDigestSubject(context)
  const notices = createNoticesSubject({ ...context, ...watcher, checkWeeklyDigest: digest.checkWeeklyDigest })

  const toolServer = createToolServerSubject(context, version)

  const subjects = [
    createSettingsSubject({
      ...context,
      ...toolServer,
      settings,
      getRemoteVaultId,
      scope: getTransactionScope(context.index.getDb()),
    }),
    telemetry,
    indexing,
    watcher,
    runtime,
    registerUrlMetadataHandler(context),
    registerCollectionsIpc(context),
    syncHost,
    registerSyncService({ ...context, ...projections, ...vault, ...watcher, settings }, version),
    createAISubject({ ...context, ...connectors }),
    toolServer,
    createLocalModelsSubject({ ...context, settings }),
    connectors,
    notices,
    createAutomationsSubject({
      ...context,
      generateWeeklyDigest: digest.generateWeeklyDigest,
      sendNotification: notices.sendDesktopNotification,
    }),
  ]
  return { subjects, protection: vault.protection, followers }
}
