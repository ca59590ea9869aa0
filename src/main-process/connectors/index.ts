export { createConnectorsSubject } from './subject.ts'
