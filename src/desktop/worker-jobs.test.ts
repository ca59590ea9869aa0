import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { build } from 'vite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { aliases } from '../../scripts/aliases.js'
import { callJobs } from './worker-jobs.ts'

test.each([
  ['a query of its worker', 'exit-during-query.ts'],
  ['a call to a silent disk', 'exit-during-read.ts'],
])('a process ends although %s never does', { timeout: 60_000 }, async (_what, fixture) => {
  const folder = tempFolder()
  const outDir = join(folder, 'dist')
  const database = join(folder, 'yorv.db')
  new Database(database).exec('CREATE TABLE notes (path)').close()
  await build({
    configFile: false,
    logLevel: 'error',
    resolve: { alias: aliases },
    build: {
      ssr: join(import.meta.dirname, 'fixtures', fixture),
      outDir,
      rolldownOptions: { output: { entryFileNames: 'exit.mjs' } },
    },
  })
  symlinkSync(join(import.meta.dirname, '../../dist/processes'), join(outDir, 'processes'))
  const child = spawn(process.execPath, [join(outDir, 'exit.mjs'), database], { stdio: 'inherit' })
  onTestFinished(() => void child.kill('SIGKILL'))
  // A busy machine may end the worker before it has begun the query: then an ordinary exit does.
  expect([
    [null, 'SIGKILL'],
    [0, null],
  ]).toContainEqual(await once(child, 'exit'))
})

test('a process that does the jobs goes on when a logout ends all others, until it is no longer needed', async () => {
  const { realPaths, close } = callJobs<{ realPaths(paths: string[]): unknown }>('disk', null, ['realPaths'], true)
  expect(await realPaths(['/'])).toEqual([['/', '/']])
  const children = () =>
    readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8').trim().split(' ').filter(Boolean)
  const [child] = children().filter((id) => readFileSync(`/proc/${id}/cmdline`, 'utf8').includes('disk.js'))
  process.kill(Number(child), 'SIGTERM')
  expect(await realPaths(['/'])).toEqual([['/', '/']])
  expect(children()).toContain(child)
  await close()
  await vi.waitUntil(() => !children().includes(child!))
})
