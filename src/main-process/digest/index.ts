export { createDigestSubject } from './subject.ts'
