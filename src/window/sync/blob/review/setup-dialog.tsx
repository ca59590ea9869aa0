import type { ReactNode } from 'react'
import { Icon, type IconShape, Modal, Spinner } from '#core/ui/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import styles from './review.module.css'

interface SetupDialogProps {
  title: string
  /** A spinner, when left out. */
  icon?: IconShape
  tone?: 'warning' | 'success'
  wide?: boolean
  /** Left out, only a button of the dialog ends it. */
  onClose?(): void
  error: string | null
  /** The buttons, the most important one last. */
  footer: ReactNode
  children: ReactNode
}

/** The frame of all dialogs of a first connection. */
export function SetupDialog({ title, icon, tone, wide, onClose, error, footer, children }: SetupDialogProps) {
  return (
    <Modal
      label={title}
      className={`dialog ${styles.dialog} ${wide ? styles.wide : ''}`}
      blockEscape={!onClose}
      blockOutsideClick={!onClose}
      onClose={() => onClose?.()}
    >
      <header className={tone && styles[tone]}>
        {icon ? <Icon of={icon} /> : <Spinner />}
        <h2>{title}</h2>
      </header>
      <div className={`body ${styles.body}`}>
        {children}
        <ErrorNotice text={error} />
      </div>
      <footer>{footer}</footer>
    </Modal>
  )
}
