export { managedChatCompletion, managedChatStream, managedToolCall } from './client.ts'
export { fetchManagedQuotaSnapshot } from './quota.ts'
