export { createTelemetrySubject } from './subject.ts'
