export { createLocalModelsSubject } from './subject.ts'
