import { requireUuidV4, requireVaultId } from '#shared/sync/binding/index.ts'
import { hasExactFields, isIntegerIn, refuse, SYNC_PROTOCOL_ID } from './rules.ts'

const MAX_VAULTS = 1000
export const MAX_VAULT_NAME_LENGTH = 128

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
    value.length <= MAX_VAULT_NAME_LENGTH &&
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
  if (!hasExactFields(value, names)) return refuseVault()
  const id = requireVaultId(value.id)
  const { name, createdAt, engine, epoch, headRevision, enabled, fileCount, sizeBytes } = value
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
  if (!hasExactFields(value, ['protocol', 'accountId', 'vaults'])) return refuseVault()
  if (value.protocol !== SYNC_PROTOCOL_ID || value.accountId !== accountId) return refuseVault()
  if (!Array.isArray(value.vaults) || value.vaults.length > MAX_VAULTS) return refuseVault()
  const vaults = value.vaults.map(parseVaultListEntry)
  if (new Set(vaults.map(({ id }) => id)).size !== vaults.length) refuseVault()
  return { protocol: SYNC_PROTOCOL_ID, accountId, vaults }
}

export function parseVaultCreationRequest(value: unknown): VaultCreationRequest {
  if (!hasExactFields(value, ['operationId', 'name'])) return refuseVault()
  const operationId = requireUuidV4(value.operationId, 'id')
  return validateVaultName(value.name) ? { operationId, name: value.name } : refuseVault()
}

const CREATION_FIELDS = ['protocol', 'accountId', 'operationId', 'vaultId', 'name', 'createdAt'] as const

export function parseVaultCreation(value: unknown, accountId: string, request: VaultCreationRequest): VaultCreation {
  if (!hasExactFields(value, CREATION_FIELDS)) return refuseVault()
  const { operationId, name } = parseVaultCreationRequest(request)
  const vaultId = createdVaultId(operationId)
  const { createdAt } = value
  if (
    value.protocol !== SYNC_PROTOCOL_ID ||
    value.accountId !== accountId ||
    value.operationId !== operationId ||
    value.vaultId !== vaultId ||
    value.name !== name ||
    !isIntegerIn(createdAt, 0)
  ) {
    return refuseVault()
  }
  return { protocol: SYNC_PROTOCOL_ID, accountId, operationId, vaultId, name, createdAt }
}
