import {
  FoundationHttpError,
  type MutationRequest,
  type ObjectRevision,
  SHARING_BYTES,
  VaultRemote,
} from '../protocol/index.ts'

/** Longer transfers go on by themselves. */
const PATIENCE_MS = 10_000

/** Thrown for a content that is on its way, or has to wait until another one is through. */
export const TRANSFER_UNDERWAY = 'transfer_underway'

interface Transfer {
  result: Promise<unknown>
  isDone: boolean
}

/** Carries large contents beside the passes, one at a time, so that notes don't wait for them on a slow line. */
export class PatientRemote extends VaultRemote {
  /** Transfers that took long, kept until their result is requested. */
  readonly #transfers = new Map<string, Transfer>()

  /** Ends with the long transfer that has the line; null if none has. */
  get underway(): Promise<unknown> | null {
    const transfer = [...this.#transfers.values()].find(({ isDone }) => !isDone)
    return transfer ? transfer.result.catch(() => {}) : null
  }

  override upload(request: MutationRequest, ciphertext: Uint8Array): Promise<void> {
    const { operationId, itemId } = request
    return this.#carry(itemId, operationId, ciphertext.length, () => super.upload(request, ciphertext))
  }

  override download(object: ObjectRevision): Promise<Uint8Array> {
    const { itemId, revision, ciphertextBytes } = object
    return this.#carry(itemId, `${itemId} ${revision}`, ciphertextBytes, () => super.download(object))
  }

  async #carry<Result>(itemId: string, key: string, bytes: number, start: () => Promise<Result>): Promise<Result> {
    try {
      const known = this.#transfers.get(key)
      if (known?.isDone) {
        this.#transfers.delete(key)
        return await (known.result as Promise<Result>)
      }
      if (known || (this.underway && bytes > SHARING_BYTES)) throw new FoundationHttpError(TRANSFER_UNDERWAY)
      return await this.#unlessLong(key, start())
    } catch (error) {
      if (error instanceof FoundationHttpError) error.itemId = itemId
      throw error
    }
  }

  #unlessLong<Result>(key: string, result: Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        const transfer: Transfer = { result, isDone: false }
        const end = () => void (transfer.isDone = true)
        result.then(end, end)
        this.#transfers.set(key, transfer)
        reject(new FoundationHttpError(TRANSFER_UNDERWAY))
      }, PATIENCE_MS)
      result.then(resolve, reject).finally(() => clearTimeout(timer))
    })
  }
}
