import { setTimeout as delay } from 'node:timers/promises'

/** Steps by the names under which their failures are logged. If a step fails, the next one still runs. */
export type Steps = Record<string, () => unknown>

/** What a part of the main process returns to the start: its steps. Parts without steps return nothing. */
export type Subject = { start?: Steps; stop?: Steps } | void

async function tooLate(longest: number): Promise<never> {
  await delay(longest, undefined, { ref: false })
  throw new Error('It takes too long')
}

/** Runs the steps one after the other. A step that takes longer than `longest` milliseconds counts as failed. */
export async function runSteps(groups: Steps[], longest?: number): Promise<void> {
  for (const [name, run] of groups.flatMap((steps) => Object.entries(steps))) {
    try {
      await (longest ? Promise.race([run(), tooLate(longest)]) : run())
    } catch (error) {
      console.error(`[Main] The step "${name}" failed:`, error)
    }
  }
}
