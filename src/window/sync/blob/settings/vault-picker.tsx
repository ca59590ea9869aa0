import { Folder, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button, IconButton } from '#core/ui/index.ts'
import { syncErrorText, type RemoteVault } from '#shared/sync/service/index.ts'
import { syncSessionStore } from '../../account/index.ts'
import { Busy, ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import { confirmDialog } from '../../screens/confirm-dialog.ts'
import styles from './settings.module.css'
import { formatStorageSize } from './storage-size.ts'
import type { GatedAction } from '../../screens/panel/vault-password-form.tsx'

/** How many the service keeps for an account. */
const MAX_REMOTE_VAULTS = 3

interface VaultPickerProps {
  vaultPath: string | null
  /** A run or a change of the connection is under way. */
  isEndpointBusy: boolean
  gate(action: GatedAction): void
}

const filesOf = ({ fileCount = 0 }: RemoteVault) => countText(fileCount, 'file')

/** The account's cloud vaults, and a new one for the open folder. */
export function VaultPicker({ vaultPath, isEndpointBusy, gate }: VaultPickerProps) {
  const { remoteVaults, vaultsLoading, connectionSetupError, errorMessage } = syncSessionStore()
  const [isConnecting, setConnecting] = useState(false)
  const [createError, setCreateError] = useState<string | null>(null)
  const folderName = vaultPath?.split('/').at(-1) ?? ''
  const hasNamesake = remoteVaults.some(({ name }) => name === folderName)
  const isLoading = vaultsLoading && !remoteVaults.length
  const isBlocked = isConnecting || isEndpointBusy || !vaultPath

  async function connecting(work: () => Promise<unknown>) {
    setConnecting(true)
    await work().finally(() => setConnecting(false))
  }
  const connect = (id: string) =>
    gate({
      intent: 'connect',
      run: () =>
        // The store holds the error.
        connecting(() =>
          syncSessionStore
            .getState()
            .connectToVault(id, vaultPath!)
            .catch((error: unknown) => console.warn('[sync] the folder is not connected:', error)),
        ),
    })

  async function createAndConnect() {
    const { remoteVaults: known, createRemoteVault, connectToVault } = syncSessionStore.getState()
    const namesake = known.find(({ name }) => name === folderName)
    if (namesake) {
      const question = `A remote vault named "${folderName}" already exists (${filesOf(namesake)}, ${formatStorageSize(namesake.sizeBytes)}).\n\nClick OK to connect to it, or Cancel to pick a different vault.`
      if (await confirmDialog('Vault already exists', question)) connect(namesake.id)
      return
    }
    setCreateError(null)
    await connecting(async () => {
      const created = await createRemoteVault(folderName).catch((error: unknown) => {
        setCreateError(syncErrorText(error))
        return null
      })
      await (created && connectToVault(created.id, vaultPath!).catch(() => {}))
    })
  }

  async function remove(vault: RemoteVault) {
    const what = `${filesOf(vault)} (${formatStorageSize(vault.sizeBytes)})`
    const question = `Permanently delete remote vault "${vault.name}"?\n\n${what} will be deleted from the server. This cannot be undone.`
    if (!(await confirmDialog('Delete vault?', question))) return
    await syncSessionStore
      .getState()
      .deleteRemoteVault(vault.id)
      .catch((error: unknown) => console.error('[sync] deleteVault failed:', error))
  }

  return (
    <section className={screen.page} data-testid="blob-vault-picker">
      <header>
        <h2>Connect a vault</h2>
        <p className={screen.about}>
          {remoteVaults.length
            ? 'Choose a remote vault to sync with, or create a new one.'
            : 'No remote vaults yet. Create one to start syncing.'}
        </p>
      </header>
      {isLoading ? (
        <p className={screen.actions}>
          <Busy>Loading vaults...</Busy>
        </p>
      ) : (
        remoteVaults.length > 0 && (
          <ul className={styles.vaults}>
            {remoteVaults.map((vault) => (
              <li key={vault.id}>
                <span className="cut">
                  <b>{vault.name}</b>
                  <small>
                    {filesOf(vault)} · {formatStorageSize(vault.sizeBytes)}
                  </small>
                </span>
                <IconButton
                  icon={Trash2}
                  label="Delete"
                  aria-label={`Delete ${vault.name}`}
                  disabled={isEndpointBusy}
                  onClick={() => void remove(vault)}
                />
                <Button aria-label={`Connect ${vault.name}`} disabled={isBlocked} onClick={() => connect(vault.id)}>
                  Connect
                </Button>
              </li>
            ))}
          </ul>
        )
      )}
      {!hasNamesake &&
        (remoteVaults.length >= MAX_REMOTE_VAULTS ? (
          <p className={screen.about}>Vault limit reached (3/3). Delete an existing vault to sync a new one.</p>
        ) : (
          <div className={screen.actions}>
            <Button
              kind="main"
              icon={isConnecting ? undefined : Folder}
              // While the list is loading, it may still lack a cloud vault with this folder's name.
              disabled={isBlocked || isLoading}
              onClick={() => gate({ intent: 'connect', run: createAndConnect })}
            >
              {isConnecting ? <Busy>Syncing...</Busy> : 'Sync this vault'}
            </Button>
          </div>
        ))}
      <ErrorNotice text={createError ?? connectionSetupError ?? errorMessage} />
    </section>
  )
}
