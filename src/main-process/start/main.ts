import { claimInstance, type LaunchArguments } from '#desktop/system/instance.ts'
import { openDataFolder } from '../folders.ts'

/**
 * The first thing of all is to be the only one on the data folder: a second start opens nothing, passes on what it
 * was asked to open and ends. So nothing heavy may be imported above.
 */
const launch: LaunchArguments = { cwd: process.cwd(), argv: process.argv.slice(2) }
const isTest = Boolean(process.env.YORV_TEST_VAULT_PATH)

/** Launches that come before the program can take them. */
const waiting: LaunchArguments[] = []
let take = (later: LaunchArguments): boolean | void => void waiting.push(later)

/** Two turns of the event loop: only the second one brings what has come in meanwhile. */
const answerOthers = () => new Promise((resolve) => setImmediate(setImmediate, resolve))

/** Piece by piece, since the browser asks for the first window's page all the while, and loading one piece blocks. */
async function loadProgram() {
  const pieces = [() => import('../database/index.ts'), () => import('./core.ts'), () => import('./subjects.ts')]
  for (const load of pieces) {
    await load()
    await answerOthers()
  }
  return import('./program.ts')
}

async function start() {
  const folder = openDataFolder()
  const claimed = isTest ? 'first' : await claimInstance(folder, launch, (later) => take(later))
  if (claimed === 'handed over') {
    console.log('[Main] Yorv is already running; handing off to it and quitting.')
    process.exit()
  }
  const { openFirstWindow } = await import('./first-window.ts')
  const firstWindow = await openFirstWindow(launch, folder)
  try {
    const { startProgram } = await loadProgram()
    return await startProgram(launch, firstWindow)
  } catch (error) {
    await firstWindow.desktop.close()
    throw error
  }
}

const program = await start().catch(async (error: unknown) => {
  console.error('[Main] Yorv could not start:', error)
  const isOver = new Promise<void>((resolve) => {
    // A later start tries for itself, and this one makes way.
    take = () => {
      resolve()
      return false
    }
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => resolve())
  })
  const { showFailedStart } = await import('./failed-start.ts')
  await showFailedStart(error, isOver).catch((failure) => console.error('[Main] No window could say so:', failure))
  process.exit(1)
})
take = program.handleLaunch
for (const later of waiting) program.handleLaunch(later)
