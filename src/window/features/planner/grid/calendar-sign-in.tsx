import { X } from 'lucide-react'
import { useState } from 'react'
import { CALENDAR_NEEDS_SIGN_IN, integrationsController } from '#core/integrations/index.ts'
import { Button, IconButton } from '#core/ui/index.ts'
import { showPlannerError } from '../planner-view.ts'
import styles from './toolbar.module.css'

/** Replaces the meetings of a calendar that was disconnected because Google refuses its stored sign-in. */
export function CalendarSignIn() {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function signIn() {
    setBusy(true)
    setError(null)
    setError(await integrationsController.signInToCalendar('planner'))
    setBusy(false)
  }

  return (
    <div className={styles.signIn} role="status">
      <span>{error ?? CALENDAR_NEEDS_SIGN_IN}</span>
      <Button disabled={isBusy} onClick={() => void signIn()}>
        Sign in
      </Button>
      <IconButton
        icon={X}
        label="Dismiss"
        onClick={() => void integrationsController.calendarDisconnect().catch(showPlannerError)}
      />
    </div>
  )
}
