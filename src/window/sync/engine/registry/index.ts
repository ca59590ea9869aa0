export { BindingRegistryOwner, INSPECTION_HOLDS_MS } from './binding-registry-owner.ts'
