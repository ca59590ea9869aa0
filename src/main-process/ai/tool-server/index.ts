export { createToolServerSubject } from './subject.ts'
