import { expect, test, vi } from 'vitest'
import type { NoteRecord } from '#core/note-files/index.ts'
import { createOnboardingAnalytics } from './onboarding-analytics.ts'
import { createOnboardingWizard, firstNoteTitle, type WizardServices } from './onboarding-wizard.ts'

/** A program whose folder, notes and tasks are lists; `fail` names the task that can't be saved. */
function createProgram() {
  const events: [string, unknown][] = []
  const world = {
    events,
    tasks: [] as string[],
    fail: '',
    connected: [] as unknown[],
    persisted: [] as boolean[],
    isDone: false,
    settings: {} as Record<string, unknown>,
  }
  const showcase = { path: '/docs/your_yorv/Markdown Showcase.md', isDirectory: false } as NoteRecord
  const services: WizardServices = {
    vault: {
      canCreateFreshVault: () => true,
      createFreshVault: async () => ({ success: true, path: '/docs/your_yorv' }),
      selectFolder: async () => null,
      setVaultPath: async (_path, { persist = true } = {}) => void world.persisted.push(persist),
      switchToVault: async () => ({ success: true }),
    },
    notes: {
      create: async ({ title }) => ({ success: true, path: `/docs/your_yorv/${title}.md` }),
      open: () => {},
      replaceNotes: () => {},
    },
    tasks: {
      async create(text) {
        if (text === world.fail) return { success: false, error: 'No room' }
        world.tasks.push(text)
        return { success: true, task: null }
      },
    },
    settings: { setSetting: (key, value) => void (world.settings[key] = value) },
    experiment: { route: () => {}, seed: () => {} },
    analytics: createOnboardingAnalytics({
      isPhone: () => false,
      track: (name, given) => events.push([name, given]) > 0,
    }),
    workspace: {
      getState: () => ({ notes: [], vaultPath: null, completeOnboarding: () => void (world.isDone = true) }),
    },
    sync: {
      getState: () => ({
        connectToVault: async (...given) => world.connected.push(given) as never,
        refreshBindingControls: async () => true,
      }),
    },
    scanVaultNotes: async () => [showcase],
    scanVaultPreview: () => Promise.reject(new Error('unused')),
    applyThemeAndAccent: () => {},
    isPhone: () => false,
  }
  return { world, wizard: createOnboardingWizard(services), services }
}

test('a retry saves only the tasks that are not saved yet', async () => {
  const { world, wizard } = createProgram()
  wizard.startFresh()
  expect(await wizard.commitFirstValue('task', 'Call Ida')).toBe(null)
  wizard.chooseLook({ theme: 'light', accent: 'blue' })
  wizard.saveAppearance()
  wizard.keepFirstTasks(['One', ' Two ', 'Three'])
  wizard.endCalendar(false)
  world.fail = ' Two '
  expect(await wizard.finishFreshSetup()).toBe(
    'Yorv created the workspace but could not save every task. Please try again.',
  )
  expect(world.isDone).toBe(false)
  world.fail = ''
  expect(await wizard.finishFreshSetup()).toBe(null)
  expect(world.tasks).toEqual(['Call Ida', 'One', ' Two ', 'Three'])
  expect(world.settings).toMatchObject({
    'appearance.theme': 'light',
    'appearance.accentColor': 'blue',
    'appearance.appTheme': 'default',
  })
  expect([world.isDone, world.events.at(-1)]).toEqual([
    true,
    [
      'onboarding_completed',
      {
        vault_note_count: 1,
        flow: 'fresh_direct',
        role: 'unknown',
        use_case: 'unknown',
        cohort: 'skipped',
        theme: 'light',
        accent_color: 'blue',
        tasks_created: 4,
        calendar_connected: false,
        first_value_action: 'task',
      },
    ],
  ])
})

test('what was typed stays on its step when there is no folder for it', async () => {
  const { wizard, services } = createProgram()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  services.vault.createFreshVault = async () => ({ success: false, error: 'No room' })
  wizard.startFresh()
  expect(await wizard.commitFirstValue('note', 'Plan')).toBe(
    'Yorv could not create the local vault. Your text is still here, so you can try again.',
  )
  expect(await wizard.skipFirstValue()).toBe('Yorv could not create the local vault. Please try again.')
  expect(wizard.store.getState().step).toBe('mobile-first-value')
  log.mockRestore()
})

test.each([
  ['\n  \n## Plan\nCatch the early ferry.', 'Plan'],
  ['🌊'.repeat(81), '🌊'.repeat(80)],
  ['###', 'My first note'],
])('the title of %j', (text, title) => {
  expect(firstNoteTitle(text)).toBe(title)
})

test('a folder is chosen for the notes of a cloud vault, and opens once it is connected', async () => {
  const { world, wizard, services } = createProgram()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(wizard.connectSyncFolder('vault-1')).rejects.toThrow('Choose a folder before connecting sync.')
  services.vault.selectFolder = async () => '/home/ada/Notes'
  await wizard.connectSyncFolder('vault-1')
  expect(world.connected).toEqual([['vault-1', '/home/ada/Notes', 'separate_folder']])

  const opened = vi.fn<typeof services.vault.setVaultPath>()
  services.vault.setVaultPath = opened
  services.scanVaultNotes = () => Promise.reject(new Error('unreadable'))
  await wizard.finishSyncConnect()
  expect(opened).toHaveBeenCalledWith('/home/ada/Notes')
  expect(world.isDone).toBe(true)
  expect(world.events.at(-1)).toMatchObject(['onboarding_completed', { flow: 'sync_connect', vault_note_count: 0 }])
  log.mockRestore()
})
