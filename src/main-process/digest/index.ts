export { registerDigestHandlers } from './channels.ts'
export { createDigestService, type DigestService } from './digest-service.ts'
export { digestWeekKey } from './weeks.ts'
