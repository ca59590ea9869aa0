export { managedChatCompletion, managedChatStream, managedToolCall } from './client.ts'
export { fetchManagedQuotaSnapshot, type ManagedQuotaSnapshot } from './quota.ts'
