import { useEffect, useState } from 'react'
import { integrationsController } from '#core/integrations/index.ts'
import { settingsStore, useSetting } from '#core/settings/index.ts'
import { Button, Callout } from '#core/ui/index.ts'
import styles from './integrations-settings.module.css'

/** Shown if the program can't store the user's tokens. Once dismissed, it never appears again. */
export function KeychainWarningBanner() {
  /** Set when there is something to warn of. */
  const [platform, setPlatform] = useState<string | null>(null)
  const isLoaded = settingsStore((state) => state.isLoaded)
  const [isDismissed, setDismissed] = useSetting('integrations.encryptionWarningDismissed')
  const isShown = isLoaded && platform !== null && !isDismissed

  useEffect(() => {
    let isGone = false
    const { keychainStatus, hasConfiguredConnector } = integrationsController
    void Promise.all([keychainStatus(), hasConfiguredConnector()]).then(
      ([keychain, isNeeded]) => !isGone && keychain?.available === false && isNeeded && setPlatform(keychain.platform),
      // Without an answer there is nothing to warn of.
      () => {},
    )
    return () => void (isGone = true)
  }, [])
  useEffect(() => {
    if (isShown) integrationsController.keychainWarningShown(platform)
  }, [isShown, platform])

  if (!isShown) return null
  return (
    <div className={styles.warning}>
      <Callout kind="warning" title="Connector tokens cannot be stored encrypted">
        <p>
          This system has no keychain available, so connector tokens (Gmail, Slack, Jira, Google Calendar) cannot be
          stored encrypted on this device and are forgotten when Yorv quits. Installing <code>libsecret</code> enables
          encryption.
        </p>
        <Button
          aria-label="Dismiss warning"
          onClick={() => {
            integrationsController.keychainWarningDismissed(platform)
            setDismissed(true)
          }}
        >
          Dismiss
        </Button>
      </Callout>
    </div>
  )
}
