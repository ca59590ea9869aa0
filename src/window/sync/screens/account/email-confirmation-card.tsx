import { Check, Mail } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button, Card } from '#core/ui/index.ts'
import { Busy, ErrorNotice } from '../notices.tsx'
import styles from '../screens.module.css'

const RESEND_PAUSE = 60_000

interface EmailConfirmationCardProps {
  email: string
  errorMessage: string | null
  /** Returns whether the mail was sent. */
  onResend(): Promise<boolean>
  onCheck(): Promise<void>
  onCancel(): void
}

export function EmailConfirmationCard(props: EmailConfirmationCardProps) {
  const { email, errorMessage, onResend, onCheck, onCancel } = props
  const [resend, setResend] = useState<'ready' | 'sending' | 'sent'>('ready')
  const [isChecking, setChecking] = useState(false)

  useEffect(() => {
    if (resend !== 'sent') return
    const timer = setTimeout(setResend, RESEND_PAUSE, 'ready')
    return () => clearTimeout(timer)
  }, [resend])

  async function check() {
    setChecking(true)
    await onCheck().finally(() => setChecking(false))
  }
  async function sendAgain() {
    setResend('sending')
    const isSent = await onResend().catch(() => false)
    setResend(isSent ? 'sent' : 'ready')
  }

  return (
    <Card className={styles.card}>
      <h2>Check your inbox</h2>
      <p>
        We sent a confirmation link to <b>{email}</b>. Click the link to finish creating your account.
      </p>
      <p className={styles.small}>The link expires in 24 hours. Check your spam folder if you don't see it.</p>
      <ErrorNotice text={errorMessage} />
      <div className={styles.actions}>
        <Button kind="main" icon={isChecking ? undefined : Check} disabled={isChecking} onClick={() => void check()}>
          {isChecking ? <Busy>Checking...</Busy> : "I've confirmed my email"}
        </Button>
        <Button icon={Mail} disabled={resend !== 'ready'} onClick={() => void sendAgain()}>
          {resend === 'sent' ? 'Email sent' : 'Resend email'}
        </Button>
        <Button kind="plain" onClick={onCancel}>
          Use a different email
        </Button>
      </div>
    </Card>
  )
}
