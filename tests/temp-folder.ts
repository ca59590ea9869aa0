import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A new empty folder for a test. Nobody has to remove it: the whole run's folders go when the run ends. */
export const tempFolder = (): string => realpathSync(mkdtempSync(join(tmpdir(), 'test-')))
