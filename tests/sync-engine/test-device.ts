import Database from 'better-sqlite3'
import { changeOf, deletion, journalDatabase, pageOf, testBinding } from '../journal-database.ts'
import { syncPathClass } from '#shared/sync/tree/index.ts'
import { FileCodec, type PutCapture } from '#sync/engine/codecs/index.ts'
import { type RunToken, SyncJournal } from '#sync/engine/journal/index.ts'
import type { NotePort } from '#sync/engine/platform/index.ts'
import { ENGINE_LIMITS, type SyncChange } from '#sync/engine/protocol/index.ts'
import { Reconciler } from '#sync/engine/apply/reconciler.ts'
import { RenamedFolders } from '#sync/engine/apply/renamed-folders.ts'
import type { ReviewView } from '#sync/engine/apply/review-store.ts'
import { memoryFiles } from './memory-files.ts'

const ROOT = '/vault'
const encode = (text: string) => new TextEncoder().encode(text)
const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

/** Copies have a number in their names. */
export const withoutNumber = (path: string): string => path.replace(/ [0-9a-f]{32}\)/, ')')

/** The notes of a device, and no numbers in their names. */
export const notesOf = (device: Awaited<ReturnType<typeof testDevice>>): Record<string, string> =>
  Object.fromEntries(Object.entries<string>(device.notes()).map(([path, text]) => [withoutNumber(path), text]))

/**
 * A device that receives changes, with a real journal and a folder in memory. A test can stop it before any of its
 * writes and start it again.
 */
export async function testDevice() {
  const handle = new Database(':memory:')
  const files = new Map<string, Uint8Array | null>()
  const codec = new FileCodec(new Uint8Array(32).fill(7), ENGINE_LIMITS)
  const changes: SyncChange[] = []
  const contents = new Map<number, PutCapture>()
  const movedNotes: [string, string | null][] = []
  let stepsLeft = Infinity
  let ids = 0

  const newId = () => `a0000000-0000-4000-8000-${String((ids += 1)).padStart(12, '0')}`

  /** Counts a step, and throws once no steps are left. */
  function effect(isWrite = true): void {
    if (stepsLeft <= 0) throw new Error('stopped')
    if (isWrite) stepsLeft -= 1
  }

  function notes(): NotePort {
    const prepared = new Map<string, { id: string; source: string; target: string | null }>()
    return {
      paths: async () => [],
      prepare: async (change) => void prepared.set(change.id, change),
      cancel: async (id) => void prepared.delete(id),
      protected: async () => {},
      async commit(id) {
        effect()
        const change = prepared.get(id)!
        movedNotes.push([change.source, change.target])
        return change
      },
    }
  }

  async function start() {
    if (handle.inTransaction) handle.exec('ROLLBACK')
    const { db } = journalDatabase(handle, ({ kind }) => effect(kind === 'commit'))
    const journal = await SyncJournal.open(db, testBinding, ENGINE_LIMITS)
    const reconciler = new Reconciler({
      journal,
      codec,
      root: ROOT,
      newId,
      transport: { download: async ({ revision }) => contents.get(revision)!.ciphertext.slice() },
      withFiles: (job) => job(memoryFiles(ROOT, files, effect)),
      notes: notes(),
      beforeApply: async () => {},
      folders: new RenamedFolders(),
      mustSeek: () => false,
      onResolved() {},
      rename: async () => {
        throw new Error('no program')
      },
    })
    return { journal, reconciler }
  }
  let running = await start()

  const device = {
    files,
    movedNotes,
    newId,
    get journal() {
      return running.journal
    },
    get reconciler() {
      return running.reconciler
    },

    /** Acts as another device that has written or deleted the file. */
    publish(itemId: string, path: string, text: string | null): void {
      const revision = changes.length + 1
      const parentRevision = changes.findLast((change) => change.itemId === itemId)?.revision ?? 0
      if (text === null) {
        changes.push(changeOf(revision, itemId, deletion, parentRevision))
        return
      }
      const capture = codec.seal({ scope: testBinding.scope, itemId }, path, encode(text))
      changes.push(changeOf(revision, itemId, capture, parentRevision))
      contents.set(revision, capture)
    },

    async receive(): Promise<RunToken> {
      const { journal } = running
      const run = await journal.beginRun()
      const { received } = await journal.status()
      const page = changes.slice(received)
      if (page.length > 0) await journal.receive(run, received, 100, pageOf(page))
      return run
    },

    /** Receives and applies all changes that can be applied. */
    async sync(): Promise<string[]> {
      const run = await device.receive()
      const outcomes: string[] = []
      for (;;) {
        const { outcome } = await running.reconciler.applyNext(run, 100)
        if (outcome === 'idle' || outcome === 'waiting') return outcomes
        outcomes.push(outcome)
      }
    },

    async firstConflict(): Promise<ReviewView> {
      const run = await running.journal.beginRun()
      const [first] = await running.reconciler.list(run)
      return (await running.reconciler.preview(run, first!.id))!
    },

    write: (path: string, text: string) => void files.set(path, encode(text)),

    /** Creates a file that this device has captured but not sent. */
    async create(path: string, text: string, itemId = newId()): Promise<void> {
      device.write(path, text)
      const capture = codec.seal({ scope: testBinding.scope, itemId }, path, encode(text))
      await running.journal.capture(itemId, 'file', capture)
    },

    /** Deletes a file and captures the deletion on this device. */
    async delete(path: string, itemId: string): Promise<void> {
      files.delete(path)
      await running.journal.capture(itemId, 'file', deletion)
    },

    /** Returns the notes, without the files in sync's private folder. */
    notes: () =>
      Object.fromEntries(
        [...files]
          .filter(([path, bytes]) => bytes && syncPathClass(path) === 'content')
          .map(([path, bytes]) => [path, decode(bytes!)])
          .toSorted(),
      ),
    everyText: () => [...files.values()].flatMap((bytes) => (bytes ? [decode(bytes)] : [])),

    /** Runs the work and stops it after this many writes. Returns whether it was stopped. */
    async stopAfter(steps: number, work: () => Promise<unknown>): Promise<boolean> {
      stepsLeft = steps
      try {
        await work()
        return false
      } catch (error) {
        if (stepsLeft > 0) throw error
        return true
      } finally {
        stepsLeft = Infinity
        running = await start()
      }
    },
  }
  return device
}
