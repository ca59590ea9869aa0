export type { BindingLease } from './binding-lease.ts'
export type { ConnectionPreviewHandle } from './connection-preview-handle.ts'
export { openFoundationRuntime, type FoundationRuntime } from './foundation-runtime.ts'
