import {
  parseVaultCatalogue,
  parseVaultCreation,
  parseVaultCreationRequest,
  type VaultCreation,
  type VaultCreationRequest,
  type VaultList,
} from './cloud-vaults.ts'
import {
  type AccountBinding,
  JSON_BODY_LIMIT,
  PAGE_BODY_LIMIT,
  type RequestOptions,
  SyncRequests,
} from './sync-requests.ts'

/** The cloud vaults of one account. */
export class VaultCatalogue {
  readonly #accountId: string
  readonly #requests: SyncRequests

  constructor(account: AccountBinding, options: RequestOptions) {
    this.#accountId = account.accountId
    this.#requests = new SyncRequests(account, options)
  }

  async list(): Promise<VaultList> {
    return parseVaultCatalogue(await this.#requests.json({ path: '', maxBytes: PAGE_BODY_LIMIT }), this.#accountId)
  }

  /** Creates a cloud vault. The same request always returns the same vault. */
  async create(request: VaultCreationRequest): Promise<VaultCreation> {
    const validated = parseVaultCreationRequest(request)
    const answer = await this.#requests.json({
      path: '',
      maxBytes: JSON_BODY_LIMIT,
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(validated),
    })
    return parseVaultCreation(answer, this.#accountId, validated)
  }
}
