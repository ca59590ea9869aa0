import type { FoundationRuntime } from './types.ts'

/** Its parts are being joined; until then the engine can't open. */
export async function openFoundationRuntime(): Promise<FoundationRuntime> {
  throw new Error('runtime-unavailable')
}
