export { FileLease } from './file-lease.ts'
export { Reconciler } from './reconciler.ts'
export type { ReviewVersion, ReviewView } from './review-store.ts'
