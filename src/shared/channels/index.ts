import type { EventChannel, MessageChannel, RequestChannel } from './define.ts'
import { assistantChannels } from './assistant.ts'
import { attachmentsChannels } from './attachments.ts'
import { automationsChannels } from './automations.ts'
import { blobSyncChannels } from './blob-sync.ts'
import { catalogueChannels } from './catalogue.ts'
import { connectorsChannels } from './connectors.ts'
import { digestChannels } from './digest.ts'
import { importChannels } from './import.ts'
import { indexingChannels } from './indexing.ts'
import { localModelsChannels } from './local-models.ts'
import { menusChannels } from './menus.ts'
import { protectedFilesChannels } from './protected-files.ts'
import { runtimeChannels } from './runtime.ts'
import { searchChannels } from './search.ts'
import { settingsChannels } from './settings.ts'
import { syncHostChannels } from './sync-host.ts'
import { systemChannels } from './system.ts'
import { vaultFilesChannels } from './vault-files.ts'
import { watcherChannels } from './watcher.ts'
import { windowsChannels } from './windows.ts'

/** All members of `appBridge` that call the main process. Both processes get their types from this table. */
export const bridgeTable = {
  ...vaultFilesChannels,
  ...protectedFilesChannels,
  ...runtimeChannels,
  ...syncHostChannels,
  ...blobSyncChannels,
  ...watcherChannels,
  ...windowsChannels,
  ...systemChannels,
  ...menusChannels,
  ...settingsChannels,
  ...searchChannels,
  ...digestChannels,
  ...indexingChannels,
  ...attachmentsChannels,
  ...importChannels,
  ...assistantChannels,
  ...localModelsChannels,
  ...connectorsChannels,
  ...automationsChannels,
  ...catalogueChannels,
}

type Table = typeof bridgeTable
type Flat = Omit<Table, 'connector'> & Table['connector']
type Channels = Flat[keyof Flat]

type Requests = { [C in Extract<Channels, { kind: 'request' }> as C['channel']]: NonNullable<C['types']>['handler'] }
type Events = { [C in Extract<Channels, { kind: 'event' }> as C['channel']]: NonNullable<C['types']>['payload'] }
type Messages = { [C in Extract<Channels, { kind: 'message' }> as C['channel']]: NonNullable<C['types']>['args'] }

export type RequestName = keyof Requests
export type RequestArgs<Name extends RequestName> = Parameters<Requests[Name]>
export type RequestAnswer<Name extends RequestName> = Awaited<ReturnType<Requests[Name]>>
export type EventName = keyof Events
/** The payload as a tuple of arguments: empty for an event without payload. */
export type EventPayload<Name extends EventName> = Events[Name] extends void ? [] : [payload: Events[Name]]
export type MessageName = keyof Messages
export type MessageArgs<Name extends MessageName> = Messages[Name]

type Member<Entry> =
  Entry extends RequestChannel<string, infer Call, infer _Handler>
    ? (...args: Parameters<Call>) => Promise<Awaited<ReturnType<Call>>>
    : Entry extends EventChannel<string, infer _Payload, infer Received>
      ? (callback: (...args: Received) => void) => () => void
      : Entry extends MessageChannel<string, infer Args>
        ? (...args: Args) => void
        : { [Name in keyof Entry]: Member<Entry[Name]> }

/** The type of `window.appBridge`. */
export type AppBridge = { [Name in keyof Table]: Member<Table[Name]> } & {
  getPlatform(): string
  isConnected(): boolean
  getPathForFile(file: File): string
  inlineAutocorrectSuggestions(word: string): Promise<{ suggestions: string[] }>
}

export type { CronActionResult, CronExecution, CronSchedule, NewCronSchedule } from './automations.ts'
export type {
  CalendarDays,
  CalendarEvent,
  CalendarRange,
  CalendarStatus,
  DayEvent,
  DayEventsAnswer,
} from './calendar.ts'
export type { CatalogueProvider, CatalogueResult } from './catalogue.ts'
export type { ConnectorConnectResult, ConnectorStatus, KeychainStatus, ToolEntry, ToolRunResult } from './connectors.ts'
export type { IpcResult } from '../result.ts'
export type { FileInfo, RunResult, SqlRow, SqlValue } from './results.ts'
export type { VaultEntry } from './watcher.ts'
