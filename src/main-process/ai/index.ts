export { createAISubject } from './subject.ts'
