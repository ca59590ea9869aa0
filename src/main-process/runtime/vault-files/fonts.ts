import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const TIMEOUT = 10_000
const run = promisify(execFile)

export interface FontList {
  ok: boolean
  fonts: string[]
  error?: string
}

let known: string[] | null = null

/** The installed font families by name; asked once, since the system needs a moment for it. */
export async function listSystemFonts(): Promise<FontList> {
  try {
    if (!known) {
      const { stdout } = await run('fc-list', [':', 'family'], { timeout: TIMEOUT, maxBuffer: 16 * 1024 * 1024 })
      const names = stdout.split(/[\n,]/).map((name) => name.trim())
      known = [...new Set(names.filter(Boolean))].sort((a, b) => a.localeCompare(b))
    }
    return { ok: true, fonts: known }
  } catch (error) {
    return { ok: false, fonts: [], error: (error instanceof Error && error.message) || 'Failed to list fonts' }
  }
}
