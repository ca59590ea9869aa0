export { FileLease } from './file-lease.ts'
export { Reconciler } from './reconciler.ts'
export { RenamedFolders } from './renamed-folders.ts'
export type { ReviewVersion, ReviewView } from './review-store.ts'
