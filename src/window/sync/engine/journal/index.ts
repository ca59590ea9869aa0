export type { ApplyIntent, ObservationLocation, ReviewReason } from './apply-intents.ts'

export { type StagedEntry, type StageHandle } from './capture-staging.ts'
export type { FileHead } from './file-heads.ts'
export type { FileUnderway } from './files-underway.ts'
export type { ItemState } from './item-state.ts'
export type { RunToken } from './journal-context.ts'
export { FoundationJournalError } from './journal-error.ts'
export type { LocalMove, ObservationPage, ObservedItem } from './observations.ts'
export type { DownloadedVersion } from './received-versions.ts'
export type { NewFile, NewFilePlace } from './new-files.ts'
export type { OutgoingOperation, PreparedOperation, ReceivedReceipt } from './outgoing.ts'
export type {
  Resolution,
  ResolutionChange,
  ResolutionDecision,
  ResolutionGuard,
  ResolutionPlan,
  ReviewChoice,
} from './resolutions.ts'

export type { MetadataCapture } from './review-captures.ts'
export type { ReviewCase, ReviewMetadata } from './review-cases.ts'
export type { JournalStatus } from './status.ts'
export { sameCapture } from './stored-capture.ts'
export type { StageWriter } from './stage-writer.ts'
export { SyncJournal } from './sync-journal.ts'
