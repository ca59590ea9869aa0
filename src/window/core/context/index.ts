export { createRuntimeContext, getRuntime, type RuntimeContext } from './runtime-context.ts'
