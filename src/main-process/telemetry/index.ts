export { createTelemetrySubject, type Telemetry } from './subject.ts'
