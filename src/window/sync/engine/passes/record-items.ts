import type { FileApi } from '#shared/files/index.ts'
import { foldPathText, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { SyncScope } from '#shared/sync/binding/index.ts'
import { FoundationRecordError } from '#shared/sync/items/index.ts'
import type { RecordChange, RecordKind, RecordRow } from '#shared/sync/projections.ts'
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
import type { RunToken, SyncJournal } from '../journal/index.ts'
import type { RecordPort } from '../platform/index.ts'
import type { PutChange, VaultRemote } from '../protocol/index.ts'
import type { ApplyOutcome } from './sync-runner.ts'

const MOST_CHANGES = 10_000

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

/**
 * Notes by the key of their absolute path, and by their item. Captures refer to a note by its item, since paths differ
 * between devices.
 */
interface NotePaths {
  byPath: Map<string, string>
  byItem: Map<string, string>
}

const PROMOTED_PATH = 'promoted_note_path'
const PROMOTED_ITEM = 'promoted_note_item'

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
    const changes = await records.changes(MOST_CHANGES)
    if (changes.length === 0) return counts
    const notes = changes.some(({ row }) => row?.[PROMOTED_PATH]) ? await this.#notePaths(run) : null
    for (const change of changes) {
      const outcome = await this.#observeChange(run, change, notes)
      if (outcome) counts[outcome] += 1
    }
    await journal.assertRun(run)
    return counts
  }

  async #observeChange(run: RunToken, change: RecordChange, notes: NotePaths | null) {
    const { journal, codec, records } = this.#options
    const { kind, key, row, digest, initial } = change
    const itemId = codec.itemId(kind, key)
    if (await journal.applyIntent(run, itemId)) return 'pending'
    const item = await journal.item(run, itemId)
    const local = this.#open(itemId, item?.current)
    if (initial && local && (await this.#write(run, local, notes)) === 'applied') return 'adopted'

    let capture: ItemCapture | null = null
    try {
      const next = nextRecord(kind, key, local, row && (translateIn(row, local, notes) as RowValues), Date.now())
      if (next && !recordsEqual(next, local)) capture = codec.seal(this.#identity(itemId), next)
    } catch (error) {
      if (!(error instanceof FoundationRecordError)) throw error
      // This row can't be synced as it is, so it is skipped until it changes.
      await records.observed(kind, key, digest)
      return 'skipped'
    }
    if (capture) await journal.capture(itemId, 'state', capture)
    await records.observed(kind, key, digest)
    return capture && 'captured'
  }

  async applyNext(run: RunToken): Promise<ApplyOutcome> {
    const { journal, codec } = this.#options
    const ready = await journal.readyIncoming(run)
    for (const change of ready) {
      if (change.itemType !== 'state' || change.kind !== 'put' || !codec.recognizes(change.metadataCiphertext)) continue
      if (await this.#apply(run, change)) return { outcome: 'applied' }
    }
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
    const { capture } = codec.open(this.#identity(change.itemId), change, await transport.download(change))
    await journal.stageIncoming(run, [{ revision: change.revision, capture }])
    return capture
  }

  async #write(run: RunToken, record: RecordDocument, notes?: NotePaths | null): Promise<'applied' | 'local_changed'> {
    const row = recordRowValues(record)
    const noteItem = record.kind === 'inbox_capture' && row?.[PROMOTED_ITEM]
    const known = noteItem ? (notes ?? (await this.#notePaths(run))).byItem.get(String(noteItem)) : undefined
    // Each device has its own spelling of names.
    const path = known && ((await this.#options.withFiles((files) => files.spelledPath!(known))) ?? known)
    return this.#options.records.apply(
      record.kind,
      record.key,
      row && translateOut(record.kind, row as RecordRow, path ?? null),
    )
  }

  #open(itemId: string, capture: ItemCapture | null | undefined): RecordDocument | null {
    return capture?.kind === 'put' ? this.#options.codec.openCapture(this.#identity(itemId), capture) : null
  }

  #identity(itemId: string): { scope: SyncScope; itemId: string } {
    return { scope: this.#options.journal.binding.scope, itemId }
  }

  async #notePaths(run: RunToken): Promise<NotePaths> {
    const { journal, fileCodec, root } = this.#options
    const notes: NotePaths = { byPath: new Map(), byItem: new Map() }
    for (const { itemId, kind, metadataCiphertext, blocked } of (await journal.observation(run, MOST_CHANGES)).items) {
      if (kind !== 'put' || !metadataCiphertext || blocked) continue
      const path = toAbsoluteVaultPath(root, fileCodec.describe(this.#identity(itemId), metadataCiphertext).path)
      notes.byPath.set(foldPathText(path), itemId)
      notes.byItem.set(itemId, path)
    }
    return notes
  }
}

/** If the row refers to a note that isn't synced yet, the record keeps its earlier reference. */
function translateIn(row: RecordRow, previous: RecordDocument | null, notes: NotePaths | null): RecordRow {
  if (!Object.hasOwn(row, PROMOTED_PATH)) return row
  const { [PROMOTED_PATH]: path, ...columns } = row
  const known = previous?.fields[PROMOTED_ITEM]?.v ?? null
  return {
    ...columns,
    [PROMOTED_ITEM]: path ? (notes?.byPath.get(foldPathText(String(path))) ?? (known as string | null)) : null,
  }
}

function translateOut(kind: RecordKind, row: RecordRow, notePath: string | null): RecordRow {
  if (kind !== 'inbox_capture') return row
  const { [PROMOTED_ITEM]: _, ...columns } = row
  return { ...columns, [PROMOTED_PATH]: notePath }
}
