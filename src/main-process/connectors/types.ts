import type { ConnectorConnectResult, ConnectorStatus, ToolEntry, ToolRunResult } from '#shared/channels/index.ts'
import type { ServiceAddresses } from '../service-addresses.ts'
import type { SecretSealer } from '../settings/index.ts'

/** What every connector is built on. */
export interface ConnectorHost extends SecretSealer {
  addresses: ServiceAddresses
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
  /** Opens the vendor's sign-in in the user's browser. */
  openAddress(url: string): Promise<void>
}

export interface ConnectorTool extends ToolEntry {
  run(args: unknown): Promise<unknown>
}

/** A vendor whose data the assistant may read. */
export interface ConnectorAdapter {
  id: string
  displayName: string
  status(): Promise<ConnectorStatus>
  /** Never throws. */
  connect(): Promise<ConnectorConnectResult>
  disconnect(): Promise<void>
  /** Restores the connection from the preferences, once the keystore has answered. */
  hydrate(): void
  tools(): ConnectorTool[]
}

export interface ConnectorRegistry {
  getConnector(id: string): ConnectorAdapter | undefined
  /** In the order of their registration. */
  listConnectors(): ConnectorAdapter[]
}

export interface ToolRegistry {
  listAll(): ConnectorTool[]
  listByConnector(connectorId: string): ConnectorTool[]
  /** Returns the tools of the services that are connected now. */
  listConnected(): Promise<ConnectorTool[]>
  /** Never throws. */
  call(name: string, args?: unknown): Promise<ToolRunResult>
}
