import type { ItemCapture } from '../codecs/item-capture.ts'
import { isUuidV4 } from '#shared/sync/binding/index.ts'
import type { SealedEntry, StagedEntry, StageHandle } from './capture-staging.ts'
import type { JournalContext } from './journal-context.ts'
import { assertJournal } from './journal-error.ts'
import { serialize } from './stored-capture.ts'

const MOST_CAPTURES = 50
const MOST_CHARACTERS = 2_000_000

/** Writes captures to a stage in groups, since storing a group takes little longer than storing a single one. */
export class StageWriter {
  readonly #journal: JournalContext
  readonly #stage: StageHandle
  #waiting: SealedEntry[] = []
  #characters = 0

  constructor(journal: JournalContext, stage: StageHandle) {
    this.#journal = journal
    this.#stage = stage
  }

  async add(entry: StagedEntry, version: ItemCapture): Promise<void> {
    assertJournal(isUuidV4(entry.itemId), 'invalid-item')
    const capture = serialize(this.#journal, version)
    this.#waiting.push({ ...entry, capture })
    this.#characters += capture.length
    if (this.#waiting.length >= MOST_CAPTURES || this.#characters >= MOST_CHARACTERS) await this.flush()
  }

  async flush(): Promise<void> {
    const captures = this.#waiting
    this.#waiting = []
    this.#characters = 0
    if (captures.length > 0) await this.#journal.staging.put(this.#stage, captures)
  }

  /** Runs work that adds captures. If the work fails, the next attempt can use the captures that it has added. */
  async during<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } finally {
      await this.flush()
    }
  }
}
