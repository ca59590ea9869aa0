import { dailyNotesController } from '#core/daily-notes/index.ts'
import { notesController, tellOfOpenItem, writeIn } from '#core/notes/index.ts'
import { appStore, focusedPath, shownTabOf, uiController, uiStore } from '#core/workspace/index.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { shellController } from '#core/platform/index.ts'
import { featureService } from '#core/registry/feature-services.ts'
import { hasOverlay, openOverlay } from '#core/registry/overlays.ts'
import { settingsService, settingsStore } from '#core/settings/index.ts'
import { showSection } from './shell-store.ts'

/** Options for an empty note, which opens in a new tab. */
type NewNote = Pick<Parameters<typeof notesController.create>[0], 'source' | 'targetDirectory' | 'telemetry'>

/** Creates and opens an empty note. Without a folder, the note goes where new notes go. */
export async function createEmptyNote(options: NewNote): Promise<void> {
  const { vaultPath } = appStore.getState()
  if (!vaultPath) return
  const startedIn = focusedPath()
  const made = await notesController.create({
    vaultPath,
    title: settingsStore.getState().getSetting('files.newNoteName') || 'Untitled',
    content: '',
    isQuickCapture: true,
    defaultLocation: 'root',
    open: true,
    ...options,
  })
  if (!made.success) uiController.showToast(`Could not create the note: ${made.error}`, 'error')
  if (!made.path) return
  // Who names a folder knows it.
  if (!options.targetDirectory) tellOfOpenItem('note', made.path, startedIn)
  await featureService('folder-templates')?.fill(made.path)
}

const createByCommand = (mobileSource?: string) =>
  void createEmptyNote({ source: 'daily_note', telemetry: { created: true, mobileSource } })

export const newNote = () => createByCommand('floating_menu')
/** For other parts of the window. `newNote` is for buttons, whose use is also counted on phones. */
export const newNoteByEvent = () => createByCommand()

/** Opens today's note, or that of another day by its offset in days. */
export async function openDailyNote(dateOffset = 0, userInitiated = true): Promise<string | null> {
  const result = await dailyNotesController.open(dateOffset, { open: true, userInitiated })
  if (result.success) return result.path
  uiController.showToast(`Could not open the daily note: ${result.error}`, 'error')
  return null
}

/**
 * Whoever works in a tab goes on in the one that is shown after `change`. The next note takes over the focus of a text,
 * but a board doesn't.
 */
export function goOnAfter(change: () => void): void {
  const isInTab = document.activeElement?.closest('[data-pane]')
  change()
  const path = shownTabOf(appStore.getState())?.path
  if (isInTab && path) writeIn(path)
}

/**
 * Hides the window instead if the tab is pinned, or if there is none. Who means a tab never ends the program with all
 * others.
 */
export function closeActiveTab(): void {
  const state = appStore.getState()
  const tab = shownTabOf(state)
  if (tab && !tab.pinned) goOnAfter(() => state.closeTab(tab.id))
  else void shellController.close(true)
}

/** For the user's own keys and clicks. What opens the sidebar by itself calls `uiController`. */
export function toggleSidebar(): void {
  uiController.toggleSidebar()
  if (!uiStore.getState().sidebarCollapsed && !settingsService.get('advanced.sidebarUserOpened'))
    settingsService.setSetting('advanced.sidebarUserOpened', true)
}

export function startSearch() {
  uiController.setSidebarCollapsed(false)
  showSection('search')
}

/** Opens the quick search, or the sidebar's search if the program has no quick search. */
export const openSearch = () => (hasOverlay('search') ? openOverlay('search') : startSearch())

export const saveAll = () =>
  openEditorRegistry.flush().then(
    () => true,
    () => false,
  )

const LONGEST_SAVE = 5000

/** Saves all texts before it reloads the page, unless that takes too long. */
export async function reloadWindow(): Promise<void> {
  await Promise.race([saveAll(), new Promise((resolve) => setTimeout(resolve, LONGEST_SAVE))])
  location.reload()
}
