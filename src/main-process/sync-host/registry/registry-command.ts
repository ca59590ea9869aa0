import { isUuidV4, type RegistryCommand, type RegistryEntry } from '#shared/sync/binding/index.ts'
import type { EngineRegistry } from './engine-owner.ts'

export async function dispatchRegistryCommand(
  { catalogue }: EngineRegistry,
  command: RegistryCommand,
): Promise<RegistryEntry | RegistryEntry[] | null> {
  const { kind, bindingId } = (command ?? {}) as { kind?: unknown; bindingId?: unknown }
  if (kind === 'list') return catalogue.list()
  if (command?.kind === 'allocate') return catalogue.allocate(command.binding, command.root)
  if (isUuidV4(bindingId)) {
    if (kind === 'find') return catalogue.find(bindingId)
    if (kind === 'ready') return catalogue.markReady(bindingId)
    if (kind === 'retire') {
      await catalogue.retire(bindingId)
      return null
    }
  }
  throw new Error('registry_invalid_command')
}
