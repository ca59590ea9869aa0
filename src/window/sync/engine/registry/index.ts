export { BindingRegistryOwner, type BindingJournalHandle } from './binding-registry-owner.ts'
