import { APP_VERSION } from '#core/app-version.ts'
import { notesController } from '#core/notes/index.ts'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { vaultController, vaultPreferencesAccessor } from '#core/vault/index.ts'
import { appStore, workspaceSessionWriter, type WorkspaceTab } from '#core/workspace/index.ts'
import { settingsService, settingsStore } from '#core/settings/index.ts'
import { createTab } from '#core/workspace/tab-changes.ts'
import { scanVaultNotes } from '../vault-preview.ts'

export type GuideKind = NonNullable<WorkspaceTab['kind']>

const FIRST_NOTE = 'Untitled.md'

const createSpecialTab = (kind: GuideKind): WorkspaceTab => ({ ...createTab(null, 'primary'), kind })

/** The folder of an earlier attempt, which had the same name, is used again. */
async function ensureVault(): Promise<string> {
  const { vaultPath } = appStore.getState()
  if (vaultPath) return vaultPath
  const digits = (onboardingExperiment.read()?.assignedAt ?? new Date().toISOString()).replace(/\D/g, '')
  const made = await vaultController.createFreshVault([{ name: FIRST_NOTE, content: '' }], `Yorv-${digits}`)
  if (!made.success || !made.path) throw new Error('Could not create your workspace. Please retry or choose a folder.')
  // Stored only once everything is there: a start that is cut off begins again.
  await vaultController.setVaultPath(made.path, { persist: false })
  return made.path
}

async function ensureFirstNote(vaultPath: string): Promise<string> {
  const notes = await scanVaultNotes(vaultPath)
  notesController.replaceNotes(notes)
  const found = notes.find(({ name, isDirectory }) => name === FIRST_NOTE && !isDirectory)
  if (found) return found.path
  const made = await notesController.create({
    vaultPath,
    title: 'Untitled',
    content: '',
    isQuickCapture: false,
    defaultLocation: 'root',
    open: false,
  })
  if (!made.success || !made.path) throw new Error('Could not create your first note. Please retry.')
  return made.path
}

function dressWorkspace() {
  const hasOwnTheme = settingsStore.getState().modifiedKeys.has('appearance.appTheme')
  if (!onboardingExperiment.read()?.themeApplied && !hasOwnTheme) {
    settingsService.setSetting('appearance.theme', 'dark')
    settingsService.setSetting('appearance.appTheme', 'dracula')
    onboardingExperiment.themeApplied()
  }
  // The release notes would lie over the first note.
  settingsService.setSetting('advanced.lastSeenWhatsNew', APP_VERSION)
}

function openTabs(notePath: string) {
  const note = createTab(notePath, 'primary')
  appStore.setState({
    tabs: [note, createSpecialTab('get-started'), createSpecialTab('markdown-showcase')],
    activeTabId: note.id,
    currentView: 'files',
    dashboardOverlay: false,
  })
}

let preparing: Promise<void> | null = null

export const getStartedGuide = {
  /** Makes the first workspace, once however often it is called meanwhile. */
  start(): Promise<void> {
    preparing ??= getStartedGuide.prepare().finally(() => {
      preparing = null
    })
    return preparing
  },

  async prepare(): Promise<void> {
    let stage = 'workspace'
    try {
      const vaultPath = await ensureVault()
      stage = 'note'
      const notePath = await ensureFirstNote(vaultPath)
      dressWorkspace()
      openTabs(notePath)
      stage = 'session'
      await workspaceSessionWriter.save(vaultPreferencesAccessor, appStore.getState())
      await vaultController.setVaultPath(vaultPath)
      onboardingExperiment.ready()
      appStore.getState().completeOnboarding()
    } catch (error) {
      onboardingExperiment.setupFailed(stage)
      throw error
    }
  },

  open(kind: GuideKind = 'get-started'): void {
    const { tabs, setDashboardOverlay, setActiveTab } = appStore.getState()
    let tab = tabs.find((open) => open.kind === kind)
    if (!tab) {
      tab = createSpecialTab(kind)
      appStore.setState({ tabs: [...tabs, tab] })
    }
    setDashboardOverlay(false)
    setActiveTab(tab.id)
    if (kind === 'get-started') onboardingExperiment.guide('reopened')
  },
}
