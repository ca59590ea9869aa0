type Stop = () => void
type Started = Stop | void

const services: (() => Started | Promise<Started>)[] = []
const vaultSteps: ((vaultPath: string) => unknown)[] = []

/**
 * For background work of the main window. Starts after settings and session are loaded; a feature loads its code then:
 * `registerWindowService(async () => (await import('./reminders.ts')).followReminders())`
 */
export const registerWindowService = (start: () => Started | Promise<Started>) => void services.push(start)
/** Runs shortly after a vault is opened, also after a switch to another one. */
export const registerVaultStep = (run: (vaultPath: string) => unknown) => void vaultSteps.push(run)

/** A service that throws must not stop the others. */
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
