import { requireExactFields, requireUuidV4, requireVaultId } from '#shared/sync/binding/index.ts'
import { isIntegerIn, refuse, SYNC_PROTOCOL_ID } from './rules.ts'

const MAX_VAULTS = 1000
const MAX_NAME_LENGTH = 128

interface VaultFigures {
  id: string
  name: string
  createdAt: number
  /** Files whose latest change is a put. */
  fileCount: number
  /** Ciphertext of the latest puts of all items. */
  sizeBytes: number
}

/** "legacy" vaults belong to the older engine: they count, but this one can't connect them. */
export type VaultListEntry = VaultFigures &
  (
    | { engine: 'foundation'; epoch: number; headRevision: number; enabled: boolean }
    | { engine: 'legacy'; epoch: null; headRevision: null; enabled: false }
  )

export interface VaultList {
  protocol: typeof SYNC_PROTOCOL_ID
  accountId: string
  vaults: VaultListEntry[]
}

export interface VaultCreationRequest {
  /** Fixes the vault's id, so that a repeated creation names the same vault. */
  operationId: string
  name: string
}

export interface VaultCreation {
  protocol: typeof SYNC_PROTOCOL_ID
  accountId: string
  operationId: string
  vaultId: string
  name: string
  createdAt: number
}

function refuseVault(): never {
  return refuse('vault', 'invalid catalogue or creation')
}

export const createdVaultId = (operationId: string): string => `vault_${operationId.replaceAll('-', '')}`

export function validateVaultName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length >= 1 &&
    value.length <= MAX_NAME_LENGTH &&
    value.trim() === value &&
    !/[\u0000-\u001F\u007F]/.test(value) &&
    value.isWellFormed()
  )
}

function parseVaultListEntry(value: unknown): VaultListEntry {
  const names = [
    'id',
    'name',
    'createdAt',
    'engine',
    'epoch',
    'headRevision',
    'enabled',
    'fileCount',
    'sizeBytes',
  ] as const
  const fields = requireExactFields(value, names, 'vault')
  const id = requireVaultId(fields.id)
  const { name, createdAt, engine, epoch, headRevision, enabled, fileCount, sizeBytes } = fields
  if (typeof name !== 'string' || !name) return refuseVault()
  if (!isIntegerIn(createdAt, 0) || !isIntegerIn(fileCount, 0) || !isIntegerIn(sizeBytes, 0)) return refuseVault()
  if (engine === 'legacy' && epoch === null && headRevision === null && enabled === false) {
    return { id, name, createdAt, engine, epoch, headRevision, enabled, fileCount, sizeBytes }
  }
  if (engine !== 'foundation' || typeof enabled !== 'boolean' || !validateVaultName(name)) return refuseVault()
  if (!isIntegerIn(epoch, 1) || !isIntegerIn(headRevision, 0)) return refuseVault()
  return { id, name, createdAt, engine, epoch, headRevision, enabled, fileCount, sizeBytes }
}

export function parseVaultCatalogue(value: unknown, accountId: string): VaultList {
  const fields = requireExactFields(value, ['protocol', 'accountId', 'vaults'], 'vault')
  if (fields.protocol !== SYNC_PROTOCOL_ID || fields.accountId !== accountId) return refuseVault()
  if (!Array.isArray(fields.vaults) || fields.vaults.length > MAX_VAULTS) return refuseVault()
  const vaults = fields.vaults.map(parseVaultListEntry)
  if (new Set(vaults.map(({ id }) => id)).size !== vaults.length) refuseVault()
  return { protocol: SYNC_PROTOCOL_ID, accountId, vaults }
}

export function parseVaultCreationRequest(value: unknown): VaultCreationRequest {
  const fields = requireExactFields(value, ['operationId', 'name'], 'vault')
  const operationId = requireUuidV4(fields.operationId, 'id')
  return validateVaultName(fields.name) ? { operationId, name: fields.name } : refuseVault()
}

const CREATION_FIELDS = ['protocol', 'accountId', 'operationId', 'vaultId', 'name', 'createdAt']

export function parseVaultCreation(value: unknown, accountId: string, request: VaultCreationRequest): VaultCreation {
  const fields = requireExactFields(value, CREATION_FIELDS, 'vault')
  const { operationId, name } = parseVaultCreationRequest(request)
  const vaultId = createdVaultId(operationId)
  const { createdAt } = fields
  if (
    fields.protocol !== SYNC_PROTOCOL_ID ||
    fields.accountId !== accountId ||
    fields.operationId !== operationId ||
    fields.vaultId !== vaultId ||
    fields.name !== name ||
    !isIntegerIn(createdAt, 0)
  ) {
    return refuseVault()
  }
  return { protocol: SYNC_PROTOCOL_ID, accountId, operationId, vaultId, name, createdAt }
}
