import { createGoogleAccount } from '../google-account/index.ts'
import { runWithRetry } from '../sign-in/index.ts'
import type { ConnectorAdapter, ConnectorHost } from '../types.ts'
import { createGmailApi, GmailAuthError } from './gmail-api.ts'
import { gmailTools } from './gmail-tools.ts'

export function createGmailConnector(host: ConnectorHost): ConnectorAdapter {
  const account = createGoogleAccount({
    host,
    connectorId: 'gmail',
    name: 'Gmail',
    provider: 'Gmail',
    scopes: ['userinfo.email', 'gmail.readonly'],
  })
  const tools = gmailTools({
    connectorId: 'gmail',
    markSynced: account.markSynced,
    run: (work) =>
      runWithRetry(
        account,
        (error) => error instanceof GmailAuthError,
        (accessToken) => work(createGmailApi(host.addresses.google.mail, accessToken)),
      ),
  })

  return {
    id: 'gmail',
    displayName: 'Gmail',
    status: async () => ({ ...account.status(), configured: true }),
    connect: account.connect,
    disconnect: account.disconnect,
    hydrate: account.hydrate,
    tools: () => tools,
  }
}
