import type { FileApi } from '#shared/files/index.ts'
import { foldPathText, isMarkdownNotePath, toAbsoluteVaultPath } from '#shared/paths/index.ts'
import {
  FoundationAttachmentStateError,
  SYNC_ATTACHMENT_FORMAT,
  validateAttachmentState,
} from '#shared/sync/items/index.ts'
import type { AttachmentLink, AttachmentSource, AttachmentState, AttachmentTarget } from '#shared/sync/projections.ts'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { AttachmentCodec, FileCodec, ItemCapture } from '../codecs/index.ts'
import { sameCapture, type FileHead, type RunToken, type SyncJournal } from '../journal/index.ts'
import type { AttachmentPort } from '../platform/index.ts'
import { FoundationHttpError, type PutChange, type SyncChange, type VaultRemote } from '../protocol/index.ts'
import type { ApplyOutcome } from './sync-runner.ts'

const ATTACHMENTS = '/.yorv/attachments/'

/**
 * The two files of a link. "waiting" means that this device doesn't have them yet as the service does, and null that
 * there can be no link.
 */
type Target = AttachmentTarget | 'waiting' | null

export interface AttachmentItemsOptions {
  journal: SyncJournal
  codec: AttachmentCodec
  fileCodec: FileCodec
  /** The canonical path of the folder. */
  root: string
  attachments: AttachmentPort
  transport: Pick<VaultRemote, 'download'>
  newId: () => string
  withFiles<Result>(work: (files: FileApi) => Promise<Result>): Promise<Result>
  /** Makes the next pass look for these absolute paths, since the folder of attachments is not watched. */
  lookFor(paths: string[]): void
}

/** Returns null for an attachment that can't be synced, for example because of its name. */
function stateOf(source: AttachmentSource, noteItemId: string, fileItemId: string): AttachmentState | null {
  const { file_name: fileName, created_at: createdAt } = source
  try {
    return validateAttachmentState({ format: SYNC_ATTACHMENT_FORMAT, noteItemId, fileItemId, fileName, createdAt })
  } catch {
    return null
  }
}

/** Syncs which note has which attachment. The files themselves are synced like all others. */
export class AttachmentItems {
  readonly #options: AttachmentItemsOptions
  /** The links that need no work, with the state on which this depends. */
  readonly #settled = new Map<string, string>()
  /** Files that the scan has already looked for. If one of them can't be synced, nothing waits for it. */
  readonly #lookedFor = new Set<string>()
  #last: { state: string; pending: number } | null = null

  constructor(options: AttachmentItemsOptions) {
    this.#options = options
  }

  /**
   * Syncs the links. Does nothing while the index and `surroundings`, the state of files and journal, are unchanged.
   */
  async observe(run: RunToken, surroundings: string): Promise<{ pending: number; projected: number }> {
    const { journal, attachments, withFiles } = this.#options
    const sources = await attachments.sources(MOST_SYNC_ITEMS)
    const links = await attachments.links(MOST_SYNC_ITEMS)
    if (sources.length + links.length === 0) return { pending: 0, projected: 0 }
    const state = JSON.stringify([surroundings, sources, links])
    if (this.#last?.state === state) return { pending: this.#last.pending, projected: 0 }

    const counts = await withFiles(async (files) => {
      await journal.assertRun(run)
      const enrolled = await this.#enroll(run, files, sources)
      const known = sources.length > 0 ? await attachments.links(MOST_SYNC_ITEMS) : links
      const linked = await this.#followLinks(run, files, known)
      await journal.assertRun(run)
      return { pending: enrolled + linked.pending, projected: linked.projected }
    })
    this.#last = { state, pending: counts.pending }
    return counts
  }

  async #enroll(run: RunToken, files: FileApi, sources: readonly AttachmentSource[]): Promise<number> {
    if (sources.length === 0) return 0
    const { attachments, newId } = this.#options
    const heads = new Map((await this.#heads(run)).map((head) => [head.itemId, head]))
    const items = new Map<string, string>()
    for (const head of heads.values()) {
      const header = this.#describe(head)
      if (header) items.set(foldPathText(toAbsoluteVaultPath(this.#options.root, header.path)), head.itemId)
    }
    let pending = 0
    for (const source of sources) {
      const noteItemId = items.get(foldPathText(source.note_path))
      const fileItemId = items.get(foldPathText(source.file_path))
      if (!noteItemId || !fileItemId) {
        const missing = [!noteItemId && source.note_path, !fileItemId && source.file_path].filter(
          (path) => path !== false,
        )
        if (await this.#willBeSynced(files, missing)) pending += 1
        continue
      }
      const state = stateOf(source, noteItemId, fileItemId)
      if (!state) continue
      const target = await this.#target(files, heads, state)
      if (target === 'waiting') pending += 1
      else if (target) await attachments.enroll(newId(), source, state)
    }
    return pending
  }

  /** Whether the next scan of the folder can find all of the files. */
  async #willBeSynced(files: FileApi, paths: string[]): Promise<boolean> {
    for (const path of paths) {
      const info = await files.stat(path).catch(() => null)
      const isFile = info && !info.isDirectory && !info.isSymbolicLink && info.size <= SYNC_TREE_LIMITS.maxFileBytes
      if (!isFile || this.#lookedFor.has(`${path}\0${info.changeToken}`)) return false
      this.#lookedFor.add(`${path}\0${info.changeToken}`)
    }
    this.#options.lookFor(paths)
    return true
  }

  async #followLinks(run: RunToken, files: FileApi, links: readonly AttachmentLink[]) {
    const { journal, codec, attachments } = this.#options
    const heads = await this.#headsOf(run, links)
    let pending = 0
    let projected = 0
    for (const link of links) {
      const { itemId, state, removed } = link
      const dependencies = JSON.stringify([link, state && [heads.get(state.noteItemId), heads.get(state.fileItemId)]])
      if (this.#settled.get(itemId) === dependencies) continue
      const current = (await journal.item(run, itemId))?.current ?? null
      let capture: ItemCapture = { kind: 'delete' }
      if (state && !removed) {
        const target = await this.#target(files, heads, state)
        if (target === 'waiting') {
          pending += 1
          continue
        }
        if (!target && !current) continue
        if (await attachments.project(itemId, target)) projected += 1
        capture = codec.seal(this.#identity(itemId), state)
      }
      if (!sameCapture(current, capture)) await journal.capture(itemId, 'state', capture)
      this.#settled.set(itemId, dependencies)
    }
    return { pending, projected }
  }

  /** Whether the change is one of these items. */
  recognizes({ metadataCiphertext }: PutChange): boolean {
    return this.#options.codec.recognizes(metadataCiphertext)
  }

  async applyNext(run: RunToken): Promise<ApplyOutcome> {
    const { journal } = this.#options
    const ready = await journal.readyIncoming(run)
    for (const change of ready) {
      if (change.itemType !== 'state') continue
      if (change.kind === 'put' && !this.recognizes(change)) continue
      if ((await journal.item(run, change.itemId))?.pending) continue
      const received = await this.#received(run, change)
      if (await this.#options.withFiles((files) => this.#apply(run, files, change, received))) {
        return { outcome: 'applied' }
      }
    }
    return { outcome: ready.length > 0 ? 'waiting' : 'idle' }
  }

  async #received(run: RunToken, change: SyncChange): Promise<ItemCapture> {
    const { journal, codec, transport } = this.#options
    const staged = await journal.incoming(run, change.revision)
    if (staged) return staged
    let capture: ItemCapture = { kind: 'delete' }
    if (change.kind === 'put') {
      const ciphertext = await transport.download(change)
      try {
        ;({ capture } = codec.open(this.#identity(change.itemId), change, ciphertext))
      } catch {
        throw FoundationHttpError.damaged(change.itemId)
      }
    }
    await journal.stageIncoming(run, [{ revision: change.revision, capture }])
    return capture
  }

  async #apply(run: RunToken, files: FileApi, change: SyncChange, received: ItemCapture): Promise<boolean> {
    const { journal, codec, attachments, newId } = this.#options
    const { itemId, revision } = change
    const item = await journal.item(run, itemId)
    if (item?.pending) return false
    const state = received.kind === 'put' ? codec.openCapture(this.#identity(itemId), received) : null
    const target = state && (await this.#target(files, await this.#headsOf(run, [{ state }]), state))
    if (target === 'waiting') return false

    const current = item?.current ?? null
    const base = item?.base ?? null
    const isAdoption = sameCapture(current, base) || sameCapture(current, received)
    if (!isAdoption && !sameCapture(received, base))
      throw new FoundationAttachmentStateError('attachment-state-diverged')
    const intent =
      (await journal.applyIntent(run, itemId)) ??
      (await journal.prepareApply(run, {
        id: newId(),
        revision,
        expectedGeneration: item?.generation ?? 0,
        expectedBaseRevision: item?.baseRevision ?? 0,
        before: current,
        targetBefore: null,
        sourcePath: null,
        targetPath: null,
      }))
    if (intent.state !== 'prepared' || intent.revision !== revision) {
      throw new FoundationAttachmentStateError('attachment-intent-changed')
    }
    await attachments.apply(itemId, revision, state, target)
    await journal.commitApply(run, intent.id, isAdoption ? 'adopt' : 'keep_local')
    return true
  }

  async #target(files: FileApi, heads: ReadonlyMap<string, FileHead>, state: AttachmentState): Promise<Target> {
    const note = heads.get(state.noteItemId)
    const file = heads.get(state.fileItemId)
    if (!note?.isSettled || !file?.isSettled) return note?.needsUser || file?.needsUser ? null : 'waiting'
    const [noteHeader, fileHeader] = [this.#describe(note), this.#describe(file)]
    // The file was deleted, the note is no longer a note, or the attachment was moved among the notes.
    if (!noteHeader || !fileHeader) return null
    if (!isMarkdownNotePath(noteHeader.path) || !fileHeader.path.startsWith(ATTACHMENTS)) return null
    const [notePath, filePath] = [await this.#localPath(files, noteHeader), await this.#localPath(files, fileHeader)]
    const areHere =
      (await this.#isHere(files, notePath, noteHeader)) && (await this.#isHere(files, filePath, fileHeader))
    return areHere ? { notePath, filePath, fileSize: fileHeader.plaintextBytes } : 'waiting'
  }

  /** Returns the path with the spelling of the disk. */
  async #localPath(files: FileApi, { path }: { path: string }): Promise<string> {
    const absolute = toAbsoluteVaultPath(this.#options.root, path)
    return (await files.spelledPath!(absolute)) ?? absolute
  }

  async #isHere(
    files: FileApi,
    path: string,
    { plaintextBytes, plaintextSha256 }: { plaintextBytes: number; plaintextSha256: string },
  ): Promise<boolean> {
    const info = await files.stat(path).catch(() => null)
    if (!info || info.isDirectory || info.isSymbolicLink || info.size !== plaintextBytes) return false
    const { byteLength, sha256 } = await files.hashStableFile!(path)
    return byteLength === plaintextBytes && sha256 === plaintextSha256
  }

  #heads(run: RunToken, itemIds?: string[]): Promise<FileHead[]> {
    return this.#options.journal.fileHeads(run, itemIds)
  }

  async #headsOf(run: RunToken, links: readonly Pick<AttachmentLink, 'state'>[]): Promise<Map<string, FileHead>> {
    const itemIds = links.flatMap(({ state }) => (state ? [state.noteItemId, state.fileItemId] : []))
    if (itemIds.length === 0) return new Map()
    return new Map((await this.#heads(run, [...new Set(itemIds)])).map((head) => [head.itemId, head]))
  }

  #describe({ itemId, metadataCiphertext }: FileHead) {
    return metadataCiphertext ? this.#options.fileCodec.describe(this.#identity(itemId), metadataCiphertext) : null
  }

  #identity(itemId: string) {
    return { scope: this.#options.journal.binding.scope, itemId }
  }
}
