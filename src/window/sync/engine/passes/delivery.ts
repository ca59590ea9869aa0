import type { RunToken, SyncJournal } from '../journal/index.ts'
import { parseReservation, type VaultRemote } from '../protocol/index.ts'

const LONGEST_PAGE = 100

export interface DeliveryOptions {
  journal: SyncJournal
  transport: VaultRemote
  newId: () => string
}

/** Carries single operations to the service, and pages of changes back. */
export class Delivery {
  readonly #options: DeliveryOptions

  constructor(options: DeliveryOptions) {
    this.#options = options
  }

  /**
   * Publishes the item's latest version. The operation is in the journal before anything is sent, so an interrupted
   * one is asked for by its id.
   */
  async send(run: RunToken, itemId: string): Promise<'idle' | 'accepted' | 'rejected'> {
    const { journal, transport, newId } = this.#options
    const operationId = newId()
    const operation = await journal.prepare(run, itemId, operationId, newId())
    if (!operation) return 'idle'
    const { request, requestDigest, ciphertext } = operation
    const acknowledge = async (receipt: unknown) =>
      (await journal.acknowledge(run, request.operationId, receipt)).outcome

    // Nobody can have sent an operation that did not exist until now.
    if (request.operationId !== operationId) {
      const receipt = await transport.receipt(request.scope, request.operationId, requestDigest)
      await journal.assertRun(run)
      if (receipt !== null) return acknowledge(receipt)
    }
    if (request.mutation.kind === 'put') {
      if (!ciphertext) throw new Error('Missing durable upload snapshot')
      const reservation = parseReservation(await transport.reserve(request), request)
      await journal.assertRun(run)
      if ('receipt' in reservation) return acknowledge(reservation.receipt)
      await transport.upload(request, ciphertext)
      await journal.assertRun(run)
    }
    return acknowledge(await transport.publish(request))
  }

  async receive(run: RunToken, limit = LONGEST_PAGE): Promise<void> {
    if (!Number.isInteger(limit) || limit < 1 || limit > LONGEST_PAGE) throw new Error('Invalid change page limit')
    const { journal, transport } = this.#options
    const { received } = await journal.status()
    await journal.assertRun(run)
    const page = await transport.changes(journal.binding.scope, received, limit)
    await journal.receive(run, received, limit, page)
  }
}
