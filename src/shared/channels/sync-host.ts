import { request } from './define.ts'

/** Functions of the main process for the window's sync engine. */
export const syncHostChannels = {
  foundationRegistryOpen: request<(...args: unknown[]) => unknown>()('foundation:registry:open'),
  foundationRegistryCall: request<(...args: unknown[]) => unknown>()('foundation:registry:call'),
  foundationRegistryClose: request<(...args: unknown[]) => unknown>()('foundation:registry:close'),
  foundationJournalOpen: request<(...args: unknown[]) => unknown>()('foundation:journal:open'),
  foundationJournalCall: request<(...args: unknown[]) => unknown>()('foundation:journal:call'),
  foundationJournalClose: request<(...args: unknown[]) => unknown>()('foundation:journal:close'),
  foundationFilesOpen: request<(...args: unknown[]) => unknown>()('foundation:files:open'),
  foundationFilesCall: request<(...args: unknown[]) => unknown>()('foundation:files:call'),
  foundationFilesBegin: request<(...args: unknown[]) => unknown>()('foundation:files:begin'),
  foundationFilesEnd: request<(...args: unknown[]) => unknown>()('foundation:files:end'),
  foundationFilesClose: request<(...args: unknown[]) => unknown>()('foundation:files:close'),
  foundationRootInspect: request<(path: string) => unknown>()('foundation:root:inspect'),
  foundationSecretRead: request<(...args: unknown[]) => unknown>()('foundation:secret:read'),
  foundationSecretWrite: request<(...args: unknown[]) => unknown>()('foundation:secret:write'),
  foundationSecretRemove: request<(...args: unknown[]) => unknown>()('foundation:secret:remove'),
}
