export { BindingRegistryOwner } from './binding-registry-owner.ts'
