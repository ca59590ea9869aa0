import { createSlackConnector } from './chat/slack.ts'
import { createJiraConnector } from './issues/jira.ts'
import { createGmailConnector } from './mail/gmail.ts'
import { createConnectorRegistry, createToolRegistry } from './tools/index.ts'
import type { ConnectorHost } from './types.ts'

/** Mail, chat and issues, with the tools through which the assistant reads them. */
export function createServiceConnectors(host: ConnectorHost) {
  const connectors = createConnectorRegistry()
  const tools = createToolRegistry(connectors)
  for (const create of [createGmailConnector, createSlackConnector, createJiraConnector]) {
    const connector = create(host)
    connectors.registerConnector(connector)
    tools.registerAll(connector.tools())
  }
  return { connectors, tools }
}
