export { createAISubject } from './subject.ts'
export { createToolServerSubject } from './tool-server/index.ts'
