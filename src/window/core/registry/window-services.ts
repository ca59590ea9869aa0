type Stop = () => void

const services: (() => Stop | void)[] = []
const vaultSteps: ((vaultPath: string) => unknown)[] = []

/** Work without a screen of its own. It starts once the main window has read what is stored. */
export const registerWindowService = (start: () => Stop | void) => void services.push(start)
/** Runs shortly after the workspace shows a vault, and again after each switch. */
export const registerVaultStep = (run: (vaultPath: string) => unknown) => void vaultSteps.push(run)

/** One that fails keeps no other from its work. */
function attempt<Result>(run: () => Result): Result | undefined {
  try {
    return run()
  } catch (error) {
    console.error('[App] A service failed:', error)
    return undefined
  }
}

export function startWindowServices(): Stop {
  const stops = services.map(attempt)
  return () => stops.forEach((stop) => stop && attempt(stop))
}

export const runVaultSteps = (vaultPath: string) => vaultSteps.forEach((run) => attempt(() => run(vaultPath)))
