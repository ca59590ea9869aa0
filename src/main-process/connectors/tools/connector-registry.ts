import type { ConnectorAdapter, ConnectorRegistry } from '../types.ts'

export function createConnectorRegistry() {
  const adapters = new Map<string, ConnectorAdapter>()

  return {
    registerConnector(adapter: ConnectorAdapter): void {
      if (adapters.has(adapter.id)) {
        console.warn(`[Connectors] Adapter '${adapter.id}' already registered; overwriting.`)
      }
      adapters.set(adapter.id, adapter)
    },
    getConnector: (id) => adapters.get(id),
    listConnectors: () => [...adapters.values()],
  } satisfies ConnectorRegistry & { registerConnector(adapter: ConnectorAdapter): void }
}
