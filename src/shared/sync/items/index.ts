export {
  SYNC_ATTACHMENT_FORMAT,
  FoundationAttachmentStateError,
  validateAttachmentState,
  type AttachmentState,
} from './attachment-state.ts'
export { FoundationRecordError } from './record-error.ts'
