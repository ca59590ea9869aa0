import { createGoogleAccount } from '../google-account/index.ts'
import { runWithRetry } from '../sign-in/index.ts'
import type { ConnectorAdapter, ConnectorHost } from '../types.ts'
import { createGmailApi, GmailAuthError } from './gmail-api.ts'
import { gmailTools } from './gmail-tools.ts'

export function createGmailConnector(host: ConnectorHost): ConnectorAdapter {
  const account = createGoogleAccount({
    host,
    connectorId: 'gmail',
    preferences: 'gmail',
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
    async status() {
      const { connected, accountEmail, lastSyncAt } = account.getStatus()
      return { connected, accountLabel: accountEmail, lastSyncAt, configured: true }
    },
    async connect() {
      const result = await account.connect()
      return result.success ? { success: true, accountLabel: result.accountEmail } : result
    },
    disconnect: account.disconnect,
    hydrate: account.hydrate,
    tools: () => tools,
  }
}
