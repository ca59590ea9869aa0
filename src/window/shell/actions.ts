import { dailyNotesController } from '#core/daily-notes/index.ts'
import { notesController, untilNameIsAsked } from '#core/notes/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { hasOverlay, openOverlay } from '#core/registry/overlays.ts'
import { holdKeysFor, leaveField } from '#core/registry/typed-ahead.ts'
import { settingsStore } from '#core/settings/index.ts'
import { showSection } from './shell-store.ts'

/** An empty note in a tab of its own. */
type NewNote = Pick<Parameters<typeof notesController.create>[0], 'source' | 'targetDirectory' | 'telemetry'>

/** Opens it, too. Without a folder, it goes where new notes go. */
export async function createEmptyNote(options: NewNote): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (!vaultPath) return
  const making = notesController.create({
    vaultPath,
    title: settingsStore.getState().getSetting('files.newNoteName') || 'Untitled',
    content: '',
    isQuickCapture: true,
    defaultLocation: 'root',
    open: true,
    ...options,
  })
  holdKeysFor(making.then(({ success }) => (success ? untilNameIsAsked() : leaveField())))
  const made = await making
  if (!made.success) uiController.showToast(`Could not create the note: ${made.error}`, 'error')
  else if (made.path) await featureService('folder-templates')?.fill(made.path)
}

const createByCommand = (mobileSource?: string) =>
  void createEmptyNote({ source: 'daily_note', telemetry: { created: true, mobileSource } })

export const newNote = () => createByCommand('floating_menu')
/** Asked for by another part of the window, not by a button that a phone shows, too. */
export const newNoteByEvent = () => createByCommand()

/** Today's, unless an offset in days says otherwise. */
export async function openDailyNote(dateOffset = 0, userInitiated = true): Promise<string | null> {
  const result = await dailyNotesController.open(dateOffset, { open: true, userInitiated })
  if (result.success) return result.path
  uiController.showToast(`Could not open the daily note: ${result.error}`, 'error')
  return null
}

export const toggleSidebar = () => uiController.toggleSidebar()

export function startSearch() {
  uiController.setSidebarCollapsed(false)
  showSection('search')
}

/** The quick search, or the sidebar's while there is none. */
export const openSearch = () => (hasOverlay('search') ? openOverlay('search') : startSearch())

export const saveAll = () =>
  openEditorRegistry.flush().then(
    () => true,
    () => false,
  )

const LONGEST_SAVE = 5000

/** The page goes only when its texts are written, or when that takes too long to wait for. */
export async function reloadWindow(): Promise<void> {
  await Promise.race([saveAll(), new Promise((resolve) => setTimeout(resolve, LONGEST_SAVE))])
  location.reload()
}
