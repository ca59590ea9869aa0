import { TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Icon, IconButton, Modal } from '#core/ui/index.ts'
import styles from './managed-ai-status-dialog.module.css'

export type ManagedAiStatus = 'quota_exceeded' | 'service_at_capacity'

interface NoticeProps {
  onDismiss(): void
}

const Notice = ({ title, children, onDismiss }: NoticeProps & { title: string; children: ReactNode }) => (
  <>
    <h2>
      <Icon of={TriangleAlert} />
      {title}
    </h2>
    {children}
    <Button kind="main" data-first onClick={onDismiss}>
      Got it
    </Button>
  </>
)

export const MonthlyLimitNotice = ({ onDismiss }: NoticeProps) => (
  <Notice title="Monthly limit reached" onDismiss={onDismiss}>
    <p>You've used your full Managed AI allowance for this month. Your quota resets at the start of next month.</p>
    <p>
      Want to keep working today? Switch to your own API key in Settings &gt; AI &gt; Provider - same features, no
      limit.
    </p>
  </Notice>
)

export const OverCapacityNotice = ({ onDismiss }: NoticeProps) => (
  <Notice title="Managed AI is over capacity" onDismiss={onDismiss}>
    <p>
      Yorv's Managed AI service is temporarily over its monthly budget. – service resumes at the start of next month.
    </p>
    <p>
      To keep working today, switch to your own API key in Settings &gt; AI &gt; Provider - same features, no limit.
    </p>
  </Notice>
)

export function ManagedAiStatusDialog({ reason, onClose }: { reason: ManagedAiStatus; onClose(): void }) {
  const Reason = reason === 'quota_exceeded' ? MonthlyLimitNotice : OverCapacityNotice
  return (
    <Modal label="Managed AI status" className={`dialog ${styles.card}`} onClose={onClose}>
      <IconButton icon={X} label="Close" onClick={onClose} />
      <Reason onDismiss={onClose} />
    </Modal>
  )
}
