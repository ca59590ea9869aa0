export { getRuntime, type RuntimeContext } from './runtime-context.ts'
