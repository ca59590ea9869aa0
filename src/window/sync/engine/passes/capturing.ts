import type { FileCodec } from '../codecs/index.ts'
import type { ObservedItem, RunToken, StagedEntry, StageHandle, StageWriter, SyncJournal } from '../journal/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'

export interface CapturingOptions {
  journal: SyncJournal
  codec: FileCodec
  newId: () => string
}

/** Gives the window time to react to the user before the next file. */
const breathe = () => new Promise<void>((resolve) => void setTimeout(resolve))

/** Encrypts changed files and stages them in the journal. It uses what an interrupted scan has already encrypted. */
export class Capturing {
  readonly #options: CapturingOptions
  readonly #run: RunToken
  readonly #manifest: string
  readonly #entries: StagedEntry[] = []
  #opened: { stage: StageHandle; staged: Map<string, StagedEntry>; writer: StageWriter } | null = null

  constructor(options: CapturingOptions, run: RunToken, manifest: string) {
    this.#options = options
    this.#run = run
    this.#manifest = manifest
  }

  get count(): number {
    return this.#entries.length
  }

  async delete(path: string, itemId: string): Promise<void> {
    const { journal } = this.#options
    const entry = { key: path, source: 'delete', itemId }
    await journal.assertRun(this.#run)
    await (await this.#open()).writer.add(entry, { kind: 'delete' })
    this.#entries.push(entry)
  }

  /** Stages a file and returns its item: the known one, the one that was staged for it before, or a new one. */
  async put(path: string, bytes: Uint8Array, known?: Pick<ObservedItem, 'itemId' | 'lastMetadataCiphertext'>) {
    const { journal, codec, newId } = this.#options
    const { staged: earlier, writer } = await this.#open()
    const source = sha256Hex(bytes)
    const staged = earlier.get(path)
    const itemId = known?.itemId ?? staged?.itemId ?? newId()
    const entry = { key: path, source, itemId }
    await journal.assertRun(this.#run)
    if (staged?.source !== source || staged.itemId !== itemId) {
      const capture = codec.seal({ scope: journal.binding.scope, itemId }, path, bytes, known?.lastMetadataCiphertext)
      await writer.add(entry, capture)
      await breathe()
    }
    this.#entries.push(entry)
    return itemId
  }

  async finish(): Promise<{ stage: StageHandle | null; entries: StagedEntry[] }> {
    await this.#opened?.writer.flush()
    return { stage: this.#opened?.stage ?? null, entries: this.#entries }
  }

  async #open() {
    if (this.#opened) return this.#opened
    const { journal } = this.#options
    const stage = await journal.staging.begin('observation', this.#manifest)
    const staged = await journal.staging.entries(stage)
    return (this.#opened = { stage, staged, writer: journal.stageWriter(stage) })
  }
}
