import { existsSync, readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { isMarkdownNotePath } from '#shared/paths/index.ts'
import { type Connection, getTransactionScope } from '../../database/index.ts'
import { withLockedFileAccess } from '../../vault/files/index.ts'
import { readableText } from '../../vault/note-texts/decode-note.ts'
import { isAppInboxPath } from '../app-inbox.ts'
import { wordsOf } from '../read-note.ts'
import { chunkNote } from './chunk-note.ts'
import type { EmbeddingClient } from './embedding-client.ts'
import type { VectorStore } from './vector-store.ts'
import { type WaitingNote, WaitingNotes } from './waiting-notes.ts'

interface Options {
  connection: Connection
  client: Pick<EmbeddingClient, 'isEmbeddingModelReady' | 'warmUpEmbeddings' | 'embedText'>
  store: Pick<VectorStore, 'isVectorStoreReady' | 'findNewTexts' | 'storeNoteEmbeddings'>
}

const JOBS_AT_ONCE = 3
const FIRST_PASS_MS = 100
const NEXT_BATCH_MS = 50
const ALL_SAVED_JUST_NOW_MS = 1000
const MODEL_RETRY_MS = 30_000
/** More notes than this wait only while a vault is read for the first time. */
const FEW_NOTES = 100

/**
 * Boards and drawings can have the name of a note, but contain JSON. A note may also begin with a bracket, so the first
 * sign is not enough.
 */
function holdsJson(text: string): boolean {
  if (!/^\s*[{[]/.test(text)) return false
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

const after = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms).unref())

/** Notes whose chunks and vectors have to be created. While there is no model, they wait for it. */
export class EmbeddingQueue {
  private readonly waiting = new WaitingNotes()
  private readonly options: Options
  private readonly progress = { done: 0, total: 0 }
  private enabled = true
  private running = false
  /**
   * Vectors by note and text, kept until all chunks of the note have one. If the note changes meanwhile, most of them
   * still fit.
   */
  private readonly unstored = new Map<string, Map<string, Float32Array>>()

  constructor(options: Options) {
    this.options = options
  }

  getEmbeddingQueueLength = (): number => this.waiting.size
  getEmbeddingProgress = () => ({ ...this.progress })

  setSemanticSearchEnabled = (enabled: boolean): void => {
    this.enabled = enabled
  }

  queueEmbeddingJob = (path: string, modified: number): void => {
    if (!this.enabled || !isMarkdownNotePath(path) || isAppInboxPath(path)) return
    if (!this.waiting.has(path)) this.progress.total++
    this.waiting.add({ path, modified })
    if (!this.running) setTimeout(() => void this.run(), FIRST_PASS_MS).unref()
  }

  forgetWaiting(): void {
    this.waiting.clear()
    this.unstored.clear()
    this.progress.total = this.progress.done
  }

  private async run(): Promise<void> {
    if (this.running || !this.options.store.isVectorStoreReady()) return
    this.running = true
    while (this.enabled && this.waiting.size > 0) await after(await this.runBatch())
    this.running = false
  }

  /** Returns the time to wait before the next batch. */
  private async runBatch(): Promise<number> {
    const { client } = this.options
    for (let count = 0; count < JOBS_AT_ONCE && this.waiting.size > 0; count++) {
      if (!client.isEmbeddingModelReady()) await client.warmUpEmbeddings()
      if (!client.isEmbeddingModelReady()) return MODEL_RETRY_MS
      const note = this.waiting.next()
      if (!note) return ALL_SAVED_JUST_NOW_MS
      this.waiting.remove(note)
      let isDone = true
      try {
        isDone = await this.embed(note)
      } catch (error) {
        console.error(`[Embeddings] Error embedding ${basename(note.path)}:`, error)
        isDone = client.isEmbeddingModelReady()
      }
      if (isDone || this.waiting.has(note.path)) this.progress.done++
      else this.waiting.add(note)
      if (!client.isEmbeddingModelReady()) return MODEL_RETRY_MS
    }
    return NEXT_BATCH_MS
  }

  /** Returns false if it stopped early because another note changed more recently. */
  private async embed({ path, modified }: WaitingNote): Promise<boolean> {
    const { connection, client, store } = this.options
    const text = await readText(path)
    const vectors = this.unstored.get(path) ?? new Map<string, Float32Array>()
    this.unstored.delete(path)
    if (text === null) return true
    const chunks = holdsJson(text) ? [] : chunkNote(wordsOf(path, text))
    const newTexts = store.findNewTexts(path, chunks)
    if (newTexts.length > 0) this.unstored.set(path, vectors)
    for (const chunkText of newTexts) {
      if (vectors.has(chunkText)) continue
      if ((this.waiting.next()?.modified ?? 0) > modified) return false
      vectors.set(chunkText, await client.embedText(chunkText, { isOneOfMany: this.waiting.size > FEW_NOTES }))
    }
    await withLockedFileAccess([path], () =>
      getTransactionScope(connection).step(() => {
        // The note was saved again, and waits in the queue again.
        if (!existsSync(path) || readableText(readFileSync(path)) !== text) return
        store.storeNoteEmbeddings(
          path,
          chunks,
          chunks.map(({ chunkText }) => vectors.get(chunkText)),
        )
        this.unstored.delete(path)
      }),
    )
    return true
  }
}

async function readText(path: string): Promise<string | null> {
  try {
    return readableText(await readFile(path))
  } catch (error) {
    console.warn('[database] embedding readFile failed', error)
    return null
  }
}
