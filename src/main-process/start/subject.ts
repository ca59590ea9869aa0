import { setTimeout as delay } from 'node:timers/promises'

/** By the name under which a failure is logged. A step that fails doesn't keep the next one from running. */
export type Steps = Record<string, () => unknown>

/**
 * A part of the main process, as start-up sees it. The function that builds it also registers its channels; with
 * nothing to start or stop it may return nothing.
 */
export type Subject = { start?: Steps; stop?: Steps } | void

async function tooLate(longest: number): Promise<never> {
  await delay(longest, undefined, { ref: false })
  throw new Error('It takes too long')
}

/** With a longest time in milliseconds, nor does one that never ends. */
export async function runSteps(groups: Steps[], longest?: number): Promise<void> {
  for (const [name, run] of groups.flatMap((steps) => Object.entries(steps))) {
    try {
      await (longest ? Promise.race([run(), tooLate(longest)]) : run())
    } catch (error) {
      console.error(`[Main] The step "${name}" failed:`, error)
    }
  }
}
