import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createSpelling, type Spelling } from '#desktop/spelling/index.ts'
import type { LaunchArguments } from '#desktop/system/instance.ts'
import { connectedVaultId, VAULT_CONNECTIONS_KEY } from '../blob-sync/index.ts'
import { createChannels } from '../channels/index.ts'
import { createTaskReader, openIndexDatabase } from '../database/index.ts'
import { createEmbeddingClient, createIndexing, forkEmbeddingProcess } from '../indexing/index.ts'
import type { PageServer } from '../pages/index.ts'
import { createMainTranslator } from '../settings/index.ts'
import { createBridgeServices } from '../shell/bridge-services.ts'
import { createDeepLinkHandler, findDeepLink } from '../shell/deep-links.ts'
import { createCrashReports } from '../telemetry/crash-reports.ts'
import { createLaunchLog } from '../telemetry/launch-log.ts'
import {
  createMarkdownOpenQueue,
  resolveFolderArgument,
  resolveMarkdownArgument,
} from '../shell/markdown-open-queue.ts'
import { createMenuBar } from '../shell/menu-bar.ts'
import { createMenuHost } from '../shell/menu-host.ts'
import { choosePathInPage } from '../shell/questions.ts'
import { createProgramTray, type ProgramTray } from '../shell/tray.ts'
import { createTelemetryId } from '../telemetry/usage-ping.ts'
import { createWindows } from '../shell/windows.ts'
import { createLockedFileApi } from '../vault/files/index.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { createProtectionSessions } from '../vault/protection/index.ts'
import { createVaultWatcher } from '../vault/watcher/index.ts'
import { type BackgroundServices, createBackgroundServices } from './background-services.ts'
import type { Context } from './context.ts'
import { wireDatabase } from './database-observers.ts'
import type { FirstWindow } from './first-window.ts'
import { platformDataFolder } from './folders.ts'
import { quitSteps } from './quit-steps.ts'
import { readySteps } from './ready-steps.ts'
import { registrars } from './registrars.ts'
import { serviceAddresses } from './service-addresses.ts'
import { createSyncWriteMarks } from './sync-write-marks.ts'

/** All that the steps of start and end may need. */
export interface Services extends Context, BackgroundServices {
  tray: ProgramTray
  spelling: Spelling
  server: PageServer
  setLanguage(code: string): void
}

/** Starts everything in its order while the first window opens; nothing on the way waits for the network or another program. */
export async function startProgram(launch: LaunchArguments, firstWindow: FirstWindow) {
  const { root, folder, packaged, settings, server, desktop } = firstWindow
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string }
  const addresses = serviceAddresses()
  const getTelemetryId = createTelemetryId(join(folder, '.telemetry-id'))
  const crashReports = createCrashReports({
    endpoint: addresses.crashReports,
    getContext: () => ({
      version,
      environment: packaged ? 'production' : 'development',
      os: process.platform,
      architecture: process.arch,
      telemetryId: packaged && settings.getSetting('privacy.telemetryEnabled', true) ? getTelemetryId() : undefined,
    }),
  })
  process.on('uncaughtException', (error) => {
    console.error('[Main] Uncaught exception:', error)
    crashReports.captureUncaught(error, 'onuncaughtexception')
  })
  process.on('unhandledRejection', (reason, promise) => {
    console.error('[Main] Unhandled rejection at:', promise, 'reason:', reason)
    crashReports.captureUncaught(reason, 'onunhandledrejection')
  })

  let quitting = false
  const menus = createMenuHost()
  const spelling = createSpelling({ wordsFile: join(folder, 'dictionary.txt') })
  const {
    registry: channels,
    pages,
    connect,
  } = createChannels(createBridgeServices({ spelling, menus, windows: () => windows, translate: () => translate }))

  const index = openIndexDatabase(join(folder, 'yorv.db'), createTaskReader(settings.path))
  const { getPreference, setPreference } = index
  const getVaultPath = () => getPreference('vaultPath') || null
  if (!/^[\w-]{8,80}$/.test(getPreference('sync.client_instance_id') ?? '')) {
    setPreference('sync.client_instance_id', randomUUID())
  }
  const indexing = createIndexing({
    index,
    getVaultPath,
    embeddings: createEmbeddingClient(forkEmbeddingProcess(join(platformDataFolder(), 'models'))),
  })
  indexing.setSemanticSearchEnabled(settings.getSetting('ai.semanticSearch', true))
  const getRemoteVaultId = () => connectedVaultId(getPreference(VAULT_CONNECTIONS_KEY), getVaultPath())
  const db = wireDatabase(index.getDb(), pages, getRemoteVaultId)

  const translator = createMainTranslator()
  const { translate } = translator
  const showMenuBar = createMenuBar({ menus, desktop, translate })
  function setLanguage(code: string) {
    translator.setLanguage(code)
    showMenuBar(pages.all())
  }
  const marks = createSyncWriteMarks()
  const pendingRenames = new Set<string>()
  const launchLog = createLaunchLog({ folder, version, packaged })
  const windows = createWindows({
    desktop,
    pages,
    isQuitting: () => quitting,
    mainWindowClosed() {
      if (tray.getTray()) return 'hide'
      void quit()
      return 'quit'
    },
    reports: crashReports,
    onFocus: () => background.usagePing.onActivity(),
    logLaunch: launchLog.logLaunchEvent,
    attachLaunchLog(window, label) {
      const path = join(root, packaged ? 'dist/page/index.html' : 'index.html')
      launchLog.attachLaunchEventLog(window, label)
      launchLog.logLaunchEvent(`${label}:load-file`, { path, exists: existsSync(path) })
    },
  })
  const background = createBackgroundServices({
    desktop,
    windows,
    pages,
    index,
    indexing,
    settings,
    translate,
    version,
    platformDataFolder: platformDataFolder(),
    getVaultPath,
    addresses,
    getTelemetryId,
    getRemoteVaultId,
  })
  const context: Context = {
    digest: background.digest,
    attribution: background.attribution,
    settingsSync: background.settingsSync,
    channels,
    pages,
    desktop,
    dataFolder: folder,
    platformDataFolder: platformDataFolder(),
    programFolder: root,
    version,
    packaged,
    getVaultPath,
    assertInsideVault(path, vault = getVaultPath()) {
      if (!isPathInside(path, vault)) throw new Error('Access denied: path is outside the vault')
    },
    index,
    indexing,
    getDb() {
      if (!db) throw new Error('CallbackDb not initialized')
      return db
    },
    getMainPage: () => pages.main(),
    pendingRenames,
    ...marks,
    settings,
    getSetting: settings.getSetting,
    setPreference: index.storePreference,
    getPreference,
    translate,
    windows,
    protection: createProtectionSessions(createLockedFileApi(), getVaultPath),
    watcher: createVaultWatcher({ index, indexing, getSetting: settings.getSetting, pages, pendingRenames, ...marks }),
    launchLog,
    popupMenu: menus.popupMenu,
    isQuitting: () => quitting,
    quit: () => void quit(),
  }

  const tray = createProgramTray({ ...context, icon: join(root, 'assets/icons/tray.png') })
  const services: Services = { ...background, ...context, tray, spelling, server, setLanguage }

  const openQueue = createMarkdownOpenQueue({
    deliver(paths) {
      const page = pages.main()
      page?.send('open-markdown-files', paths)
      return page !== null
    },
    onOpenRequested: () => windows.showMainWindow(),
  })
  const handleDeepLink = createDeepLinkHandler({
    windows,
    handleAcquisitionHandoff: (code) => void background.attribution.redeemHandoff(code),
  })

  /** What the command line of a launch asks for: a link, notes, or a folder of notes. */
  function openArguments({ cwd, argv }: LaunchArguments) {
    const link = findDeepLink(argv)
    if (link) handleDeepLink(link)
    openQueue.enqueue(argv, (argument) => resolveTarget(argument, cwd))
  }

  channels.listen('markdown-file-open-ready', (page) => {
    if (page.mode !== 'main') return
    windows.markMainReady()
    openQueue.markRendererReady()
    page.onGone(() => openQueue.markRendererLoading())
  })
  channels.listen('language-changed', (_page, code) => {
    setLanguage(code)
    tray.rebuildTrayMenu()
  })
  for (const register of registrars) register(context)

  const testVault = process.env.YORV_TEST_VAULT_PATH
  if (testVault && existsSync(testVault)) setPreference('vaultPath', testVault)
  if (!getVaultPath()) {
    // Whoever starts Yorv for the first time with a folder or a note has chosen the vault.
    const target = launch.argv.map((argument) => resolveTarget(argument, launch.cwd)).find((path) => path !== null)
    if (target) setPreference('vaultPath', statSync(target).isDirectory() ? target : dirname(target))
  }
  firstWindow.serve({
    getVaultPath,
    connect(socket, identity) {
      const page = connect(socket, identity)
      showMenuBar([page])
      return page
    },
    announceSynced: () => pages.broadcast('settings-synced'),
    choosePath: (question) => choosePathInPage(pages.main(), question),
  })

  async function quit() {
    if (quitting) return
    quitting = true
    await runSteps(quitSteps, services)
    process.exit()
  }
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => void quit())
  desktop.onGraphicsCrash(() => crashReports.reportDesktopError('desktop_gpu_gone'))
  desktop.onGone(() => {
    if (!quitting) windows.showMainWindow('startup')
  })

  openArguments(launch)
  if (desktop.kind === 'browser') {
    console.log(`There is no display here. Open Yorv in a browser on this machine:\n${server.browserEntrance()}`)
  }
  await runSteps(readySteps, services)

  return {
    /** Another launch handed its arguments over; false once it should start on its own. */
    handleLaunch(later: LaunchArguments): boolean {
      if (quitting) return false
      windows.showMainWindow()
      openArguments(later)
      return true
    },
  }
}

async function runSteps(steps: [name: string, run: (services: Services) => unknown][], services: Services) {
  for (const [name, run] of steps) {
    try {
      await run(services)
    } catch (error) {
      console.error(`[Main] The step "${name}" failed:`, error)
    }
  }
}

const resolveTarget = (argument: string, cwd: string) =>
  resolveMarkdownArgument(argument, cwd) ?? resolveFolderArgument(argument, cwd)
