import { uiController, vaultController } from '#core/controllers/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { APP_VERSION } from '#core/app-version.ts'
import { FirstRunFrame } from './first-run-frame.tsx'
import { StartStep } from './steps/start-step.tsx'

/** New users have nothing to catch up with. */
const skipNews = () => settingsService.setSetting('advanced.lastSeenWhatsNew', APP_VERSION)

async function startFresh() {
  const made = await vaultController.createFreshVault([])
  if (!made.success) return uiController.showToast(made.error || 'Vault creation failed.', 'error')
  skipNews()
  await vaultController.switchToVault(made.path)
}

async function openFolder() {
  const folder = await vaultController.selectFolder()
  if (!folder) return
  skipNews()
  await vaultController.switchToVault(folder)
}

/** The choice of the folder that becomes the vault. */
export default function OnboardingGate() {
  return (
    <FirstRunFrame label="01 · Welcome" progress={20}>
      <StartStep onStartFresh={() => void startFresh()} onSelectFolder={() => void openFolder()} />
    </FirstRunFrame>
  )
}
