// Loaded into the main process before everything else: notes down the size of each note that is opened.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

const { openSync } = fs
fs.openSync = (path, ...options) => {
  const descriptor = openSync(path, ...options)
  if (String(path).endsWith('.md')) fs.appendFileSync(process.env.BENCH_READS, `${fs.fstatSync(descriptor).size}\n`)
  return descriptor
}
syncBuiltinESMExports()
