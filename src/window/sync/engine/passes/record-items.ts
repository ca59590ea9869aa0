import type { FileApi } from '#shared/files/index.ts'
import { foldPathText, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { SyncScope } from '#shared/sync/binding/index.ts'
import { FoundationRecordError } from '#shared/sync/items/index.ts'
import { LEFT_OUT, type RecordChange, type RecordRow } from '#shared/sync/projections.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import {
  mergeRecords,
  nextRecord,
  recordRowValues,
  recordsEqual,
  type FileCodec,
  type ItemCapture,
  type RecordCodec,
  type RecordDocument,
  type RowValues,
} from '../codecs/index.ts'
import { inParallel } from '../in-parallel.ts'
import type { RunToken, SyncJournal } from '../journal/index.ts'
import type { RecordPort } from '../platform/index.ts'
import { FoundationHttpError, type PutChange, type SyncChange, type VaultRemote } from '../protocol/index.ts'
import type { ApplyOutcome } from './sync-runner.ts'

/** Notes don't wait until thousands of copied texts are sent. */
const MOST_CHANGES = 100

export interface RecordItemsOptions {
  journal: SyncJournal
  codec: RecordCodec
  fileCodec: FileCodec
  /** The canonical path of the folder. */
  root: string
  records: RecordPort
  transport: Pick<VaultRemote, 'download'>
  newId: () => string
  withFiles<Result>(work: (files: FileApi) => Promise<Result>): Promise<Result>
}

/** The items of notes by the keys of their absolute paths. */
type NoteItems = ReadonlyMap<string, string>

/** The columns of captures that name a note, and the fields that name its item instead, since paths differ elsewhere. */
const NOTE_FIELDS = [
  ['promoted_note_path', 'promoted_note_item'],
  ['note_path', 'note_item'],
] as const

/** By then, a scan has given a new note its item. */
const FIRST_SCAN_MS = 70_000

/** Syncs inbox captures and portable settings field by field. */
export class RecordItems {
  readonly #options: RecordItemsOptions

  constructor(options: RecordItemsOptions) {
    this.#options = options
  }

  async observe(run: RunToken) {
    const { journal, records } = this.#options
    await journal.assertRun(run)
    const counts = { pending: 0, captured: 0, skipped: 0, adopted: 0 }
    let changes = await records.changes(MOST_CHANGES)
    if (changes.length === MOST_CHANGES) {
      // There may be more. A new one is told first, but would come last if all others were captured already.
      counts.pending += 1
      if ((await journal.outgoing(run, MOST_CHANGES)).length === MOST_CHANGES) changes = []
    }
    const namesNote = ({ row }: RecordChange) => NOTE_FIELDS.some(([column]) => row?.[column])
    const notes = changes.some(namesNote) ? await this.#noteItems(run) : null
    for (const change of changes) {
      const outcome = await this.#observeChange(run, change, notes)
      if (outcome) counts[outcome] += 1
    }
    await journal.assertRun(run)
    return { ...counts, leftOut: await records.leftOut() }
  }

  async #observeChange(run: RunToken, change: RecordChange, notes: NoteItems | null) {
    const { journal, codec, records } = this.#options
    const { kind, key, row, digest, initial } = change
    const itemId = codec.itemId(kind, key)
    if (await journal.applyIntent(run, itemId)) return 'pending'
    if (row && (await this.#hasNewNote(row, notes))) return 'pending'
    const item = await journal.item(run, itemId)
    const local = this.#open(itemId, item?.current)
    if (initial && local && (await this.#write(run, local)) === 'applied') return 'adopted'

    let capture: ItemCapture | null = null
    try {
      const values = row && kind === 'inbox_capture' ? withNoteItems(row, local, notes) : row
      const next = nextRecord(kind, key, local, values as RowValues | null, Date.now())
      if (next && !recordsEqual(next, local)) capture = codec.seal(this.#identity(itemId), next)
    } catch (error) {
      if (!(error instanceof FoundationRecordError)) throw error
      // This row can't be synced as it is, so it is skipped until it changes.
      await records.observed(kind, key, LEFT_OUT + digest)
      return 'skipped'
    }
    if (capture) await journal.capture(itemId, 'state', capture)
    await records.observed(kind, key, digest)
    return capture && 'captured'
  }

  /** Quick capture writes a card right after its note. */
  async #hasNewNote(row: RecordRow, notes: NoteItems | null): Promise<boolean> {
    for (const [column] of NOTE_FIELDS) {
      const path = row[column]
      if (!path || notes?.has(foldPathText(String(path)))) continue
      const info = await this.#options.withFiles((files) => files.stat(String(path)).catch(() => null))
      const age = info ? Date.now() - info.modified.getTime() : -1
      if (age >= 0 && age < FIRST_SCAN_MS) return true
    }
    return false
  }

  /** Whether the change is one of these items. */
  recognizes({ metadataCiphertext }: PutChange): boolean {
    return this.#options.codec.recognizes(metadataCiphertext)
  }

  /** Applies up to `most` records, of which a new device gets thousands. */
  async applyNext(run: RunToken, most: number): Promise<ApplyOutcome> {
    const ready = await this.#options.journal.readyIncoming(run)
    const isRecord = (change: SyncChange): change is PutChange =>
      change.itemType === 'state' && change.kind === 'put' && this.recognizes(change)
    const records = ready.filter(isRecord)
    await inParallel(records.slice(0, most), async (change) => void (await this.#received(run, change)))
    let count = 0
    for (const change of records) if (count < most && (await this.#apply(run, change))) count += 1
    if (count > 0) return { outcome: 'applied', count }
    return { outcome: ready.length > 0 ? 'waiting' : 'idle' }
  }

  /** Returns whether the change was applied. A row that has changed meanwhile is captured first. */
  async #apply(run: RunToken, change: PutChange): Promise<boolean> {
    const { journal, codec, newId } = this.#options
    const { itemId, revision } = change
    const item = await journal.item(run, itemId)
    if (item?.pending) return false
    const received = await this.#received(run, change)
    const remote = this.#open(itemId, received)
    if (!remote) return false
    const local = this.#open(itemId, item?.current)
    const merged = mergeRecords(local, remote)!
    // If there is an intent, the program ended after it had written the row, which may have been edited since.
    const interrupted = await journal.applyIntent(run, itemId)
    if (!interrupted && (await this.#write(run, merged)) === 'local_changed') return false

    const base = this.#open(itemId, item?.base)
    const isAdoption = (!item || recordsEqual(local, base)) && recordsEqual(merged, remote)
    const intent =
      interrupted ??
      (await journal.prepareApply(run, {
        id: newId(),
        revision,
        expectedGeneration: item?.generation ?? 0,
        expectedBaseRevision: item?.baseRevision ?? 0,
        before: item?.current ?? null,
        targetBefore: null,
        sourcePath: null,
        targetPath: null,
        merged: isAdoption ? null : codec.seal(this.#identity(itemId), merged),
      }))
    await journal.commitApply(run, intent.id, intent.merged ? 'merge' : 'adopt')
    return true
  }

  async #received(run: RunToken, change: PutChange): Promise<ItemCapture> {
    const { journal, codec, transport } = this.#options
    const staged = await journal.incoming(run, change.revision)
    if (staged) return staged
    const ciphertext = await transport.download(change)
    let capture: ItemCapture
    try {
      ;({ capture } = codec.open(this.#identity(change.itemId), change, ciphertext))
    } catch {
      throw FoundationHttpError.damaged(change.itemId)
    }
    await journal.stageIncoming(run, [{ revision: change.revision, capture }])
    return capture
  }

  async #write(run: RunToken, record: RecordDocument): Promise<'applied' | 'local_changed'> {
    const { kind, key } = record
    const row = recordRowValues(record) as RecordRow | null
    if (!row || kind !== 'inbox_capture') return this.#options.records.apply(kind, key, row)
    const written = { ...row }
    for (const [column, field] of NOTE_FIELDS) {
      delete written[field]
      written[column] = row[field] ? await this.#notePath(run, String(row[field])) : null
    }
    return this.#options.records.apply(kind, key, written)
  }

  async #notePath(run: RunToken, itemId: string): Promise<string | null> {
    const [head] = await this.#options.journal.fileHeads(run, [itemId])
    if (!head?.metadataCiphertext) return null
    const path = this.#absolutePath(itemId, head.metadataCiphertext)
    // Each device has its own spelling of names.
    return (await this.#options.withFiles((files) => files.spelledPath!(path))) ?? path
  }

  #open(itemId: string, capture: ItemCapture | null | undefined): RecordDocument | null {
    return capture?.kind === 'put' ? this.#options.codec.openCapture(this.#identity(itemId), capture) : null
  }

  #identity(itemId: string): { scope: SyncScope; itemId: string } {
    return { scope: this.#options.journal.binding.scope, itemId }
  }

  #absolutePath(itemId: string, metadataCiphertext: string): string {
    const { root, fileCodec } = this.#options
    return toAbsoluteVaultPath(root, fileCodec.describe(this.#identity(itemId), metadataCiphertext).path)
  }

  async #noteItems(run: RunToken): Promise<NoteItems> {
    const notes = new Map<string, string>()
    for (const item of (await this.#options.journal.observation(run, MOST_SYNC_ITEMS)).items) {
      const { itemId, kind, metadataCiphertext, blocked } = item
      if (kind !== 'put' || !metadataCiphertext || blocked) continue
      notes.set(foldPathText(this.#absolutePath(itemId, metadataCiphertext)), itemId)
    }
    return notes
  }
}

/** If this device doesn't know the note, or doesn't sync it, the record keeps its earlier reference. */
function withNoteItems(row: RecordRow, previous: RecordDocument | null, notes: NoteItems | null): RecordRow {
  const { promoted_note_path, note_path, ...columns } = row
  const itemOf = (path: RecordRow[string] | undefined, field: string) =>
    (path && notes?.get(foldPathText(String(path)))) || ((previous?.fields[field]?.v ?? null) as string | null)
  const noteItem = itemOf(note_path, 'note_item')
  return {
    ...columns,
    promoted_note_item: itemOf(promoted_note_path, 'promoted_note_item'),
    ...(noteItem && { note_item: noteItem }),
  }
}
