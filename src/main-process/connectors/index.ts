export { createConnectorsSubject } from './subject.ts'
export type { ToolRegistry } from './types.ts'
