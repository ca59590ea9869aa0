import { useEffect, useState } from 'react'
import { CALENDAR_NEEDS_SIGN_IN, integrationsController } from '#core/integrations/index.ts'
import { Button, Spinner } from '#core/ui/index.ts'
import type { CalendarStatus } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import { ConnectorCard } from './connector-card.tsx'
import { CalendarGlyph } from './glyphs.tsx'
import styles from './integrations-settings.module.css'

export function GoogleCalendarCard() {
  const [status, setStatus] = useState<CalendarStatus | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isConnected = status?.connected === true

  useEffect(() => {
    let isGone = false
    integrationsController.calendarStatus().then(
      (found) => !isGone && setStatus(found),
      (failure: unknown) => !isGone && setError(errorText(failure)),
    )
    return () => void (isGone = true)
  }, [])

  const askAgain = async () => setStatus((await integrationsController.calendarStatus()) ?? status)

  async function connect() {
    const failure = await integrationsController.signInToCalendar('settings')
    if (failure === null) await askAgain()
    else setError(failure)
  }

  async function disconnect() {
    await integrationsController.calendarDisconnect()
    await askAgain()
    integrationsController.calendarDisconnected()
  }

  async function run(action: () => Promise<void>) {
    setError(null)
    setBusy(true)
    try {
      await action()
    } catch (failure) {
      setError(errorText(failure))
    }
    setBusy(false)
  }

  return (
    <ConnectorCard
      logo={<CalendarGlyph />}
      name="Google Calendar"
      text="Pull today's meetings into the dashboard and create notes in one click."
      action={
        <Button disabled={isBusy} onClick={() => void run(isConnected ? disconnect : connect)}>
          {isBusy && <Spinner />}
          {isConnected ? 'Disconnect' : 'Connect'}
        </Button>
      }
    >
      {isConnected && <p className={styles.account}>Connected as {status.accountEmail}</p>}
      {status?.needsSignIn && <p className={styles.account}>{CALENDAR_NEEDS_SIGN_IN}</p>}
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
    </ConnectorCard>
  )
}
