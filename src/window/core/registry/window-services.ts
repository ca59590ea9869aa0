type Stop = () => void
type Started = Stop | void

const services: (() => Started | Promise<Started>)[] = []
const vaultSteps: ((vaultPath: string) => unknown)[] = []

/**
 * Work without a screen of its own. It starts once the main window has read what is stored. A feature loads it then:
 * `registerWindowService(async () => (await import('./reminders.ts')).followReminders())`
 */
export const registerWindowService = (start: () => Started | Promise<Started>) => void services.push(start)
/** Runs shortly after the workspace shows a vault, and again after each switch. */
export const registerVaultStep = (run: (vaultPath: string) => unknown) => void vaultSteps.push(run)

/** One that fails keeps no other from its work. */
async function attempt<Result>(run: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await run()
  } catch (error) {
    console.error('[App] A service failed:', error)
    return undefined
  }
}

export function startWindowServices(): Stop {
  const started = services.map(attempt)
  return () => started.forEach((service) => void attempt(async () => (await service)?.()))
}

export const runVaultSteps = (vaultPath: string) => vaultSteps.forEach((run) => void attempt(() => run(vaultPath)))
