export { FoundationObservationError } from './observation-error.ts'
export { CONTENT_POLICY_ID, syncPathClass } from './path-class.ts'
export {
  readListed,
  SYNC_TREE_LIMITS,
  SyncTreeScanner,
  type SkippedEntry,
  type TreeEntry,
  type TreeLimits,
  type TreeListing,
  type TreeSnapshot,
} from './sync-tree-scanner.ts'
