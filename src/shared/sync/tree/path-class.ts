import { isBelow, pathIdentityKey } from '../../paths/index.ts'

/** Names the rule below: devices with different rules must not sync with each other. */
export const CONTENT_POLICY_ID = 'vault-and-managed-attachments/1'

const PRIVATE = '/.yorv'
const ATTACHMENTS = `${PRIVATE}/attachments`

/**
 * Content is synced, containers are the folders on the way to it. An alias would be one of them on devices where letter
 * case makes no difference.
 */
export type SyncPathClass = 'content' | 'container' | 'alias' | 'private'

export const syncPathClass = (path: string): SyncPathClass => classOfKey(path, pathIdentityKey(path))

export function classOfKey(path: string, key: string): SyncPathClass {
  if (key === PRIVATE || key === ATTACHMENTS) return path === key ? 'container' : 'alias'
  if (isBelow(key, ATTACHMENTS)) return isBelow(path, ATTACHMENTS) ? 'content' : 'alias'
  return isBelow(key, PRIVATE) ? 'private' : 'content'
}
