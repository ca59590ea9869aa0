import { request } from './define.ts'

/** What the sync engine of the window needs of this machine. */
export const syncHostChannels = {
  foundationRegistryOpen: request<(...args: any[]) => unknown>()('foundation:registry:open'),
  foundationRegistryCall: request<(...args: any[]) => unknown>()('foundation:registry:call'),
  foundationRegistryClose: request<(...args: any[]) => unknown>()('foundation:registry:close'),
  foundationJournalOpen: request<(...args: any[]) => unknown>()('foundation:journal:open'),
  foundationJournalCall: request<(...args: any[]) => unknown>()('foundation:journal:call'),
  foundationJournalClose: request<(...args: any[]) => unknown>()('foundation:journal:close'),
  foundationFilesOpen: request<(...args: any[]) => unknown>()('foundation:files:open'),
  foundationFilesCall: request<(...args: any[]) => unknown>()('foundation:files:call'),
  foundationFilesBegin: request<(...args: any[]) => unknown>()('foundation:files:begin'),
  foundationFilesEnd: request<(...args: any[]) => unknown>()('foundation:files:end'),
  foundationFilesClose: request<(...args: any[]) => unknown>()('foundation:files:close'),
  foundationRootInspect: request<(...args: any[]) => unknown>()('foundation:root:inspect'),
  foundationSecretRead: request<(...args: any[]) => unknown>()('foundation:secret:read'),
  foundationSecretWrite: request<(...args: any[]) => unknown>()('foundation:secret:write'),
  foundationSecretRemove: request<(...args: any[]) => unknown>()('foundation:secret:remove'),
}
