export { createDigestSubject } from './subject.ts'
export { createDigestService, type DigestService } from './digest-service.ts'
export { digestWeekKey } from './weeks.ts'
