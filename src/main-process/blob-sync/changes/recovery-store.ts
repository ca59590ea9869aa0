import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createSerialQueue } from '#shared/serial-queue.ts'
import {
  assertRecoveryBindingId,
  assertRecoveryRunId,
  validateRecoveryJournal,
  validateRecoveryOperation,
  validateRecoveryRunHeader,
} from './recovery-records.ts'
import type { RecoveryOperation, RecoveryRunHeader, RecoveryRunJournal } from './types.ts'

const HEADER = 'run.json'
const HEADER_SAVE = /^\.run\.[A-Za-z0-9-]{1,200}\.tmp$/
const OPERATION = /^([0-9a-f]{64})\.json$/i
const OPERATION_SAVE = /^\.operation-([0-9a-f]{64})\.[A-Za-z0-9-]{1,200}\.tmp$/i

/** Between two of them the machine may stop. */
export type DurabilityPoint = 'temp_synced' | 'file_renamed' | 'directory_synced' | 'clear_all_removed'

export type SelectiveRecoveryStore = ReturnType<typeof createSelectiveRecoveryStore>

async function flushFolder(path: string): Promise<void> {
  const folder = await open(path, 'r')
  try {
    await folder.sync()
  } finally {
    await folder.close()
  }
}

async function flushNearestFolder(path: string): Promise<void> {
  let folder = path
  while (!existsSync(folder)) folder = dirname(folder)
  await flushFolder(folder)
}

/** Creates the folder with its parents, so that they outlive a power cut. */
async function createDurableFolder(path: string): Promise<void> {
  const first = await mkdir(path, { recursive: true, mode: 0o700 })
  if (!first) return
  for (let folder = path; folder !== dirname(first); folder = dirname(folder)) await flushFolder(folder)
  await flushFolder(dirname(first))
}

async function writeDurably(path: string, text: string): Promise<void> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(text)
    await file.sync()
  } finally {
    await file.close()
  }
}

interface StoredRecord {
  path: string
  text: string
  /** The prefix of the temporary file that is written first. */
  prefix: string
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT'

/** What was being saved when the machine stopped ends in the middle, and never took effect. */
function parseSave(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Settles a save that was cut off. Null when the record was never saved. */
async function reconcileRecord<Item>(
  path: string,
  saves: readonly string[],
  parse: (value: unknown) => Item,
): Promise<Item | null> {
  const stored = existsSync(path) ? parse(JSON.parse(await readFile(path, 'utf8'))) : null
  const complete: { save: string; value: Item }[] = []
  for (const save of saves) {
    const value = parseSave(await readFile(save, 'utf8'))
    if (value === undefined) await rm(save)
    else complete.push({ save, value: parse(value) })
  }
  const [newest, another] = complete
  if (another) throw new Error('selective recovery save is ambiguous')
  if (!newest) return stored
  await rename(newest.save, path)
  await flushFolder(dirname(path))
  return newest.value
}

/**
 * The records of runs, on the disk and outside of all vaults: a folder for each run, a file for each change. Whatever it
 * did not write itself makes a load fail, so that recovery never acts on what it can't account for.
 */
export function createSelectiveRecoveryStore(recoveryRoot: string, fault?: (point: DurabilityPoint) => void) {
  const root = join(recoveryRoot, 'selective', 'v1')
  /** The headers of runs that this process has saved. Changes of a run are checked against its header. */
  const headers = new Map<string, RecoveryRunHeader>()
  let nextSave: { records: StoredRecord[]; done: Promise<void> } | null = null

  const folderOf = (bindingFingerprint: string, runId: string) =>
    join(root, assertRecoveryBindingId(bindingFingerprint), assertRecoveryRunId(runId))

  /** A read must not meet a save that is on its way. */
  const inTurn = createSerialQueue()

  /** Many files change at a time, and the disk is asked once for all of their records. */
  function saveRecord(record: StoredRecord): Promise<void> {
    if (!nextSave) {
      const records: StoredRecord[] = []
      const done = inTurn(() => {
        nextSave = null
        return writeRecords(records)
      })
      nextSave = { records, done }
    }
    nextSave.records.push(record)
    return nextSave.done
  }

  async function writeRecords(records: readonly StoredRecord[]): Promise<void> {
    const folders = [...new Set(records.map(({ path }) => dirname(path)))]
    for (const folder of folders) await createDurableFolder(folder)
    const saves = records.map((record) => ({
      ...record,
      temporary: join(dirname(record.path), `.${record.prefix}.${randomUUID()}.tmp`),
    }))
    const outcomes = await Promise.allSettled(saves.map(({ temporary, text }) => writeDurably(temporary, text)))
    const failed = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failed) {
      await Promise.allSettled(saves.map(({ temporary }) => rm(temporary, { force: true })))
      throw failed.reason
    }
    fault?.('temp_synced')
    for (const { temporary, path } of saves) {
      await rename(temporary, path)
      fault?.('file_renamed')
    }
    await Promise.all(folders.map(flushFolder))
    fault?.('directory_synced')
  }

  /** Null for a run that was cut off before its first record was saved. */
  async function loadHeader(bindingFingerprint: string, runId: string): Promise<RecoveryRunHeader | null> {
    const folder = folderOf(bindingFingerprint, runId)
    const names = await readdir(folder)
    const saves = names.filter((name) => HEADER_SAVE.test(name)).map((name) => join(folder, name))
    const header = await reconcileRecord(join(folder, HEADER), saves, (value) => {
      const parsed = validateRecoveryRunHeader(value)
      if (parsed.bindingFingerprint.toLowerCase() !== bindingFingerprint.toLowerCase() || parsed.runId !== runId)
        throw new Error('selective recovery journal identity mismatch')
      return parsed
    })
    if (!header && names.includes('operations'))
      throw new Error('selective recovery first save is incomplete or ambiguous')
    return header
  }

  async function loadOperations(folder: string, header: RecoveryRunHeader): Promise<Record<string, RecoveryOperation>> {
    const groups = new Map<string, { path?: string; saves: string[] }>()
    for (const entry of existsSync(folder) ? await readdir(folder, { withFileTypes: true }) : []) {
      const id = (OPERATION.exec(entry.name) ?? OPERATION_SAVE.exec(entry.name))?.[1]?.toLowerCase()
      if (!id || !entry.isFile()) throw new Error('selective recovery operation store contains unknown evidence')
      const group = groups.get(id) ?? { saves: [] }
      groups.set(id, group)
      const path = join(folder, entry.name)
      if (!OPERATION.test(entry.name)) group.saves.push(path)
      else if (group.path) throw new Error('selective recovery operation save is ambiguous')
      else group.path = path
    }
    const operations: [string, RecoveryOperation][] = []
    for (const [id, { path = join(folder, `${id}.json`), saves }] of groups) {
      const operation = await reconcileRecord(path, saves, (value) => {
        const parsed = validateRecoveryOperation(value, header)
        if (parsed.operationId.toLowerCase() !== id) throw new Error('selective recovery operation filename mismatch')
        return parsed
      })
      if (operation) operations.push([operation.operationId, operation])
    }
    operations.sort(([, one], [, other]) => one.createdAt - other.createdAt)
    return Object.fromEntries(operations)
  }

  async function loadRun(bindingFingerprint: string, runId: string): Promise<RecoveryRunJournal | null> {
    const folder = folderOf(bindingFingerprint, runId)
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const isKnown = entry.isFile()
        ? entry.name === HEADER || HEADER_SAVE.test(entry.name)
        : entry.isDirectory() && entry.name === 'operations'
      if (!isKnown) throw new Error('selective recovery run contains unknown evidence')
    }
    const header = await loadHeader(bindingFingerprint, runId)
    if (!header) return null
    return validateRecoveryJournal({ ...header, operations: await loadOperations(join(folder, 'operations'), header) })
  }

  async function removeFolder(path: string): Promise<void> {
    await rm(path, { recursive: true, force: true })
    if (existsSync(path)) throw new Error('selective recovery cleanup failed')
  }

  return {
    /** Null when there is no such run. */
    load: (bindingFingerprint: string, runId: string): Promise<RecoveryRunJournal | null> =>
      inTurn(async () => {
        try {
          return await loadRun(bindingFingerprint, runId)
        } catch (error) {
          if (isMissing(error)) return null
          throw error
        }
      }),

    async saveRun(header: RecoveryRunHeader): Promise<void> {
      const saved = { ...validateRecoveryRunHeader(header) }
      const folder = folderOf(saved.bindingFingerprint, saved.runId)
      await saveRecord({ path: join(folder, HEADER), text: JSON.stringify(saved), prefix: 'run' })
      headers.set(folder, saved)
    },

    async saveOperation(bindingFingerprint: string, runId: string, operation: RecoveryOperation): Promise<void> {
      const folder = folderOf(bindingFingerprint, runId)
      const id = operation.operationId.toLowerCase()
      if (!/^[0-9a-f]{64}$/.test(id)) throw new Error('invalid selective recovery operation identity')
      const text = JSON.stringify(operation)
      const header = headers.get(folder) ?? (await inTurn(() => loadHeader(bindingFingerprint, runId)))
      if (!header) throw new Error('selective recovery first save is incomplete or ambiguous')
      validateRecoveryOperation(JSON.parse(text), header)
      await saveRecord({ path: join(folder, 'operations', `${id}.json`), text, prefix: `operation-${id}` })
    },

    /** Every run of every binding, without its changes: those are read and checked when the run is recovered. */
    list: (): Promise<RecoveryRunHeader[]> =>
      inTurn(async () => {
        const found: RecoveryRunHeader[] = []
        for (const binding of existsSync(root) ? await readdir(root, { withFileTypes: true }) : []) {
          if (!binding.isDirectory()) throw new Error('selective recovery store contains unknown evidence')
          const fingerprint = assertRecoveryBindingId(binding.name)
          for (const run of await readdir(join(root, binding.name), { withFileTypes: true })) {
            if (!run.isDirectory()) throw new Error('selective recovery store contains an unknown run entry')
            const header = await loadHeader(fingerprint, assertRecoveryRunId(run.name))
            if (header) found.push(header)
          }
        }
        return found.sort((one, other) => one.startedAt - other.startedAt)
      }),

    async remove(bindingFingerprint: string, runId: string): Promise<void> {
      const folder = folderOf(bindingFingerprint, runId)
      await inTurn(async () => {
        await removeFolder(folder)
        headers.delete(folder)
        await flushNearestFolder(dirname(folder))
      })
    },

    clearAll: (): Promise<void> =>
      inTurn(async () => {
        await removeFolder(root)
        headers.clear()
        fault?.('clear_all_removed')
        await flushNearestFolder(dirname(root))
      }),
  }
}
