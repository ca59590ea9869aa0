import { codedError } from '../binding/index.ts'

export class FoundationRecordError extends codedError('FoundationRecordError', 'Sync record') {}
