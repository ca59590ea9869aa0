export { createAutomationsSubject } from './subject.ts'
