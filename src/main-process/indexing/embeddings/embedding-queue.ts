import { existsSync, readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { type Connection, getTransactionScope } from '../../database/index.ts'
import { withLockedFileAccess } from '../../vault/files/index.ts'
import { readableText } from '../../vault/note-texts/decode-note.ts'
import { isAppInboxPath } from '../app-inbox.ts'
import { chunkNote, type NoteChunk } from './chunk-note.ts'
import type { EmbeddingClient } from './embedding-client.ts'
import type { VectorStore } from './vector-store.ts'

interface Options {
  connection: Connection
  client: Pick<EmbeddingClient, 'isEmbeddingModelReady' | 'warmUpEmbeddings' | 'embedText'>
  store: Pick<VectorStore, 'isVectorStoreReady' | 'getChunkHashes' | 'storeNoteEmbeddings'>
}

const JOBS_AT_ONCE = 3
const FIRST_PASS_MS = 100
const NEXT_BATCH_MS = 50
const MODEL_RETRY_MS = 30_000

/** Boards and drawings under a note's name. */
const holdsJson = (text: string) => /^\s*[{[]/.test(text)

const after = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms).unref())

type Outcome = 'done' | 'model missing'

/** Notes whose chunks and vectors are to be made anew, each waiting once. Without a model they wait for one. */
export class EmbeddingQueue {
  /** By path; a text only when the caller gave one, else the file is read. */
  private waiting = new Map<string, string | undefined>()
  private readonly options: Options
  private readonly progress = { done: 0, total: 0 }
  private enabled = true
  private running = false

  constructor(options: Options) {
    this.options = options
  }

  getEmbeddingQueueLength = (): number => this.waiting.size
  getEmbeddingProgress = () => ({ ...this.progress })

  setSemanticSearchEnabled = (enabled: boolean): void => {
    this.enabled = enabled
  }

  queueEmbeddingJob = (path: string, content?: string): void => {
    if (!this.enabled || !/\.(?:md|markdown)$/.test(path) || isAppInboxPath(path)) return
    if (content !== undefined && holdsJson(content)) return
    if (this.waiting.has(path)) {
      if (content !== undefined) this.waiting.set(path, content)
      return
    }
    this.waiting.set(path, content)
    this.progress.total++
    if (!this.running) setTimeout(() => void this.run(), FIRST_PASS_MS).unref()
  }

  private async run(): Promise<void> {
    const { client, store } = this.options
    if (this.running || !store.isVectorStoreReady()) return
    this.running = true
    while (this.enabled && this.waiting.size > 0) {
      await this.runBatch()
      if (this.waiting.size > 0) await after(client.isEmbeddingModelReady() ? NEXT_BATCH_MS : MODEL_RETRY_MS)
    }
    this.running = false
  }

  private async runBatch(): Promise<void> {
    const { client } = this.options
    for (let count = 0; count < JOBS_AT_ONCE && this.waiting.size > 0; count++) {
      // Before a note is taken: putting it back in front of a whole vault takes its time.
      if (!client.isEmbeddingModelReady()) await client.warmUpEmbeddings()
      if (!client.isEmbeddingModelReady()) return
      const [job] = this.waiting
      if (!job) return
      const [path, content] = job
      this.waiting.delete(path)
      const outcome = await this.runJob(path, content)
      if (outcome === 'model missing' && !this.waiting.has(path)) {
        this.waiting = new Map([[path, undefined], ...this.waiting])
        return
      }
      this.progress.done++
      if (outcome === 'model missing') return
    }
  }

  private async runJob(path: string, content?: string): Promise<Outcome> {
    const { client } = this.options
    const text = content ?? (await this.readText(path))
    if (text === null || holdsJson(text)) return 'done'
    try {
      await this.embed(path, text)
    } catch (error) {
      console.error(`[Embeddings] Error embedding ${basename(path)}:`, error)
      if (!client.isEmbeddingModelReady()) return 'model missing'
    }
    return 'done'
  }

  private async readText(path: string): Promise<string | null> {
    try {
      return readableText(await readFile(path))
    } catch (error) {
      console.warn('[database] embedding readFile failed', error)
      return null
    }
  }

  private async embed(path: string, text: string): Promise<void> {
    const { connection, client, store } = this.options
    const chunks = chunkNote(text)
    if (isUnchanged(chunks, store.getChunkHashes(path))) return
    const vectors: Float32Array[] = []
    for (const { chunkText } of chunks) vectors.push(await client.embedText(chunkText))
    await withLockedFileAccess([path], () =>
      getTransactionScope(connection).step(() => {
        // A later save has queued the note again.
        if (existsSync(path) && readableText(readFileSync(path)) === text)
          store.storeNoteEmbeddings(path, chunks, vectors)
      }),
    )
  }
}

const isUnchanged = (chunks: readonly NoteChunk[], stored: ReadonlyMap<number, string>) =>
  chunks.length === stored.size &&
  chunks.every(({ chunkIndex, embeddingHash }) => stored.get(chunkIndex) === embeddingHash)
