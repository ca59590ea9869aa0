import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildAll } from './build.js'

/** Runs once before all tests: builds the helper processes, which they start, and gives them a place for their files. */
export default async function prepareTests() {
  const folder = mkdtempSync(join(tmpdir(), 'yorv-'))
  // Open to all, as the usual place is: one test starts a browser as another user.
  chmodSync(folder, 0o1777)
  process.env.TMPDIR = folder
  if (!process.env.YORV_TEST_BUILT) await buildAll(['processes'])
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
}
