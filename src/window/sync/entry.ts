import { History } from 'lucide-react'
import { registerFeatureService } from '#core/registry/feature-services.ts'
import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { settingsPages } from '#core/registry/settings-pages.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { MarkdownEditor } from '#editor/screen/markdown-editor.ts'
import { noteParts } from '#editor/screen/note-parts.ts'
import { FOUNDATION_SYNC_ENABLED, SYNC_ENABLED } from '#settings/build-flags.ts'
import { isLockedFilePath, pathBaseName } from '#shared/paths/index.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    'version-history': { editor: MarkdownEditor }
  }
}

settingsPages.add({ id: 'account', load: () => import('./screens/account/account-panel.tsx') })
settingsPages.add({ id: 'sync', load: () => import('./sync-settings-section.tsx') })
noteParts.status.add({ id: 'sync', load: () => import('./sync-status-badge.tsx') })

const account = () => import('./account/index.ts')
const session = async () => (await account()).syncSessionStore.getState()

if (SYNC_ENABLED) {
  registerWindowService(async () => (await account()).followSyncLifecycle())
  registerWindowService(() =>
    findAppBridge()?.onBackupShortened?.(({ files }) => {
      const others = files.length > 1 ? ` and ${(files.length - 1).toLocaleString()} more` : ''
      const names = `"${pathBaseName(files[0]!)}"${others}`
      uiController.showToast(
        `This vault is too large to be backed up whole. Its backups leave out files over 10 MB: ${names}.`,
        'warning',
      )
    }),
  )
}
if (SYNC_ENABLED && !FOUNDATION_SYNC_ENABLED) {
  // The other engine keeps no old versions.
  overlays.add({ id: 'version-history', load: () => import('./blob/history/note-version-history.tsx') })
  noteParts.menu.add({
    id: 'version-history',
    entriesFor({ editor, path }) {
      if (isLockedFilePath(path)) return []
      return [{ label: 'Version History', icon: History, run: () => openOverlay('version-history', { editor }) }]
    },
  })
}
if (FOUNDATION_SYNC_ENABLED) {
  // The engine is loaded only for users who sync.
  registerWindowService(async () =>
    (await account()).onceSignedIn(async () => {
      const { followFoundationSyncTriggers } = await import('./engine/control/follow-triggers.ts')
      return followFoundationSyncTriggers()
    }),
  )
}

// Links of the program may arrive before anything of sync is loaded.
registerFeatureService('account-session', {
  completeConfirmation: async () => (await session()).completeConfirmation(),
  setPasswordResetToken: async (token) => (await session()).setPasswordResetToken(token),
  fetchAccount: async () => (await session()).fetchAccount(),
})
