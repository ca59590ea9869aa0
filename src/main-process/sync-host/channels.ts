import { existsSync } from 'node:fs'
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { RequestAnswer, RequestArgs, RequestName } from '#shared/channels'
import {
  FILE_REQUEST_FAILED,
  FOLDER_TOO_LARGE,
  mapStorageError,
  REGISTRY_JOURNAL_ID,
} from '#shared/sync/binding/index.ts'
import type { Page } from '../channels/index.ts'
import { inspectSyncRoot } from '../vault/files/index.ts'
import { createAccountSecretFile } from './account-secret-file.ts'
import type { Context } from './context.ts'
import { createFileAccessHost } from './files/file-access-host.ts'
import { createJournalHost, startJournals } from './journals/journal-host.ts'
import { createPageAccess } from './page-resources.ts'
import { openEngineOwner, type EngineOwner, type EngineRegistry } from './registry/engine-owner.ts'
import { dispatchRegistryCommand } from './registry/registry-command.ts'

type HostChannel = Extract<RequestName, `foundation:${'journal' | 'registry' | 'files' | 'root' | 'secret'}:${string}`>

type Handler = (page: Page, ...args: unknown[]) => Promise<never>

type Handlers = {
  [Name in HostChannel]: (page: Page, ...args: RequestArgs<Name>) => RequestAnswer<Name> | Promise<RequestAnswer<Name>>
}

/** Returns the code of a failure, which is all that the window gets. */
function failureOf(channel: string, error: unknown): string {
  const known = mapStorageError(error)
  if (known) return known
  if (channel.startsWith('foundation:registry:')) return 'registry_native_operation_failed'
  if (!channel.startsWith('foundation:files:')) return 'journal_native_operation_failed'
  // The window says that the folder is too large.
  return (error as Error).message === FOLDER_TOO_LARGE ? FOLDER_TOO_LARGE : FILE_REQUEST_FAILED
}

/** Gives the sync engine in the main window what it needs of this process, and nothing else. */
export function registerFoundationHost({
  channels,
  getMainPage,
  dataFolder,
  desktop,
}: Pick<Context, 'channels' | 'getMainPage' | 'dataFolder' | 'desktop'>) {
  const folder = join(dataFolder, 'sync-foundation-journals')
  const jobs = startJournals(folder)
  const journals = createJournalHost(jobs)
  const secret = createAccountSecretFile(folder, desktop.keystore)
  const files = createFileAccessHost()
  const registries = new Map<string, { page: Page; registry: EngineRegistry }>()
  let engine: Promise<EngineOwner> | null = null

  /**
   * The engine is created once for the whole process. If this fails, the next call tries again, since the disk may have
   * been full.
   */
  function engineOwner(): Promise<EngineOwner> {
    if (engine) return engine
    const opening = openEngineOwner(jobs)
    engine = opening
    opening.catch(() => {
      if (engine === opening) engine = null
    })
    return opening
  }

  async function closeRegistry(page: Page, handle: string): Promise<void> {
    const entry = registries.get(handle)
    if (!entry) return
    if (entry.page !== page) throw new Error('registry_handle_closed')
    registries.delete(handle)
    await entry.registry.close()
  }

  async function release(page: Page): Promise<void> {
    const handles = [...registries].filter(([, entry]) => entry.page === page)
    const report = (failure: string) => (error: unknown) => console.error(`[foundation] ${failure}:`, error)
    await Promise.all([
      ...handles.map(([handle]) => closeRegistry(page, handle).catch(report('Registry handle closure failed'))),
      journals.closeOwner(page).catch(report('Journal closure failed; application restart required')),
      files.closeOwner(page).catch(report('File closure failed; application restart required')),
    ])
  }

  const access = createPageAccess(getMainPage, release)

  const handlers: Handlers = {
    async 'foundation:journal:open'(page, identity) {
      if (identity === REGISTRY_JOURNAL_ID) throw new Error('registry_requires_typed_access')
      return access.keep(page, await journals.open(page, identity), (lease) => journals.close(page, lease))
    },
    'foundation:journal:call': (page, lease, command) => journals.call(page, lease, command),
    'foundation:journal:close': (page, lease) => journals.close(page, lease),

    async 'foundation:registry:open'(page) {
      const registry = (await engineOwner()).openRegistry()
      const handle = randomUUID()
      registries.set(handle, { page, registry })
      return access.keep(page, handle, () => closeRegistry(page, handle))
    },
    async 'foundation:registry:call'(page, handle, command) {
      const entry = registries.get(handle)
      if (entry?.page !== page) throw new Error('registry_handle_closed')
      return dispatchRegistryCommand(entry.registry, command)
    },
    'foundation:registry:close': closeRegistry,

    'foundation:root:inspect': (_page, path) => inspectSyncRoot(path),

    'foundation:files:open': async (page, root) =>
      access.keep(page, await files.open(page, root), (lease) => files.close(page, lease)),
    'foundation:files:call': (page, lease, command, exclusive) => files.call(page, lease, command, exclusive),
    'foundation:files:begin': (page, lease) => files.begin(page, lease),
    'foundation:files:end': (page, lease, exclusive) => files.end(page, lease, exclusive),
    'foundation:files:close': (page, lease) => files.close(page, lease),

    'foundation:secret:read': () => secret.read(),
    'foundation:secret:write': (_page, text) => secret.write(text),
    'foundation:secret:remove': () => secret.remove(),
  }

  for (const [name, handler] of Object.entries(handlers) as [HostChannel, Handler][]) {
    channels.handle(name, (async (page: Page, ...args: unknown[]) => {
      try {
        await access.enter(page)
        return await handler(page, ...args)
      } catch (error) {
        throw new Error(failureOf(name, error))
      }
    }) satisfies Handler)
  }

  async function stop(): Promise<void> {
    await access.settled()
    await engine?.then(
      (owner) => owner.close(),
      () => {},
    )
    await jobs.close()
  }

  return {
    stop: { 'sync journals': stop },
    /** Keeps the other sync engine out of folders that are bound here. */
    admitOtherEngine: async (path: string) => (await engineOwner()).acquireLegacy(path),
    /** The bindings of this device; null if there never was one, which is known without opening anything. */
    openRegistry: async (): Promise<EngineRegistry | null> =>
      engine || existsSync(join(folder, `${REGISTRY_JOURNAL_ID}.sqlite`)) ? (await engineOwner()).openRegistry() : null,
  }
}
