import { ChevronsUpDown, Folder, FolderOpen } from 'lucide-react'
import { vaultController, vaultInSync } from '#core/vault/index.ts'
import { useTranslation } from '#core/language/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { Icon, showMenu, type MenuEntry } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'

export const vaultName = (path: string | null) => (path === null ? 'No Vault' : pathBaseName(path) || 'Vault')

/** A menu with the recent vaults and a way to choose another folder. */
export function VaultSwitcher() {
  const { t } = useTranslation('sidebar')
  const current = appStore((state) => state.vaultPath)
  const recent = appStore((state) => state.recentVaults)
  const isBusy = vaultInSync((state) => state.isBusy)
  const name = vaultName(current)
  const open = (button: HTMLElement) => {
    const vaults = recent.map((path): MenuEntry => {
      const isCurrent = path === current
      const run = () => void (isCurrent || vaultController.switchToVault(path))
      return { label: pathBaseName(path) || path, tip: path, icon: Folder, checked: isCurrent || undefined, run }
    })
    const another = { label: t('openAnotherVault'), icon: FolderOpen, run: () => void vaultController.openNewVault() }
    void showMenu(vaults.length ? [...vaults, 'line', another] : [another], button)
  }
  return (
    // A disabled button shows no tooltip, so its container has one.
    <div data-tip={isBusy ? 'Wait for sync to stop before switching vaults' : (current ?? t('switchVault'))}>
      <button
        type="button"
        className="row"
        aria-label={`${t('switchVault')}, current: ${name}`}
        aria-haspopup="menu"
        aria-expanded={false}
        disabled={isBusy}
        onClick={(event) => open(event.currentTarget)}
      >
        <Icon of={Folder} />
        <span className="cut">{name}</span>
        <Icon of={ChevronsUpDown} className="end" />
      </button>
    </div>
  )
}
