/** By the name under which a failure is logged. A step that fails doesn't keep the next one from running. */
export type Steps = Record<string, () => unknown>

/**
 * A part of the main process, as start-up sees it. The function that builds it also registers its channels; with
 * nothing to start or stop it may return nothing.
 */
export type Subject = { start?: Steps; stop?: Steps } | void

export async function runSteps(groups: Steps[]): Promise<void> {
  for (const [name, run] of groups.flatMap((steps) => Object.entries(steps))) {
    try {
      await run()
    } catch (error) {
      console.error(`[Main] The step "${name}" failed:`, error)
    }
  }
}
