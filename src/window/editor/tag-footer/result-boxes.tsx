import { ChevronRight, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { NoteSummary } from '#shared/channels/assistant.ts'
import { Button, Icon, IconButton } from '#core/ui/index.ts'
import styles from './tag-footer.module.css'

interface BoxProps {
  title: ReactNode
  label: string
  action: string
  tip: string
  dismissLabel: string
  onAct(): void
  onDismiss(): void
  children: ReactNode
}

const Box = ({ title, label, action, tip, dismissLabel, onAct, onDismiss, children }: BoxProps) => (
  <section className={styles.box} aria-label={label}>
    <header>
      {title}
      <Button kind="plain" data-tip={tip} onClick={onAct}>
        {action}
      </Button>
      <IconButton icon={X} label={dismissLabel} onClick={onDismiss} />
    </header>
    {children}
  </section>
)

interface FormattedBoxProps {
  text: string
  onApply(): void
  onDismiss(): void
}

export const FormattedBox = ({ text, onApply, onDismiss }: FormattedBoxProps) => (
  <Box
    label="Formatted Markdown"
    title={<h3>Formatted Markdown</h3>}
    action="Apply"
    tip="Replace note with formatted Markdown"
    dismissLabel="Dismiss formatted Markdown"
    onAct={onApply}
    onDismiss={onDismiss}
  >
    <div className={`${styles.content} ${styles.formatted}`} role="group" aria-label="Text" tabIndex={0} dir="auto">
      {text}
    </div>
  </Box>
)

const Section = ({ heading, lines }: { heading: string; lines: ReactNode[] }) =>
  lines.length > 0 && (
    <>
      <h4>{heading}</h4>
      <ul>
        {lines.map((line, index) => (
          <li key={index} dir="auto">
            {line}
          </li>
        ))}
      </ul>
    </>
  )

interface SummaryBoxProps {
  summary: NoteSummary
  isExpanded: boolean
  onToggle(): void
  onAppend(): void
  onDismiss(): void
}

export function SummaryBox({ summary, isExpanded, onToggle, onAppend, onDismiss }: SummaryBoxProps) {
  const title = (
    <h3>
      <button type="button" aria-expanded={isExpanded} onClick={onToggle}>
        <Icon of={ChevronRight} turns />
        AI Summary
      </button>
    </h3>
  )
  return (
    <Box
      label="AI Summary"
      title={title}
      action="Append"
      tip="Append summary to note"
      dismissLabel="Dismiss"
      onAct={onAppend}
      onDismiss={onDismiss}
    >
      {isExpanded && (
        <div className={styles.content} role="group" aria-label="Text" tabIndex={0}>
          <p dir="auto">{summary.summary}</p>
          <Section heading="Action Items" lines={summary.actionItems} />
          <Section
            heading="Key Dates"
            lines={summary.keyDates.map(({ date, context }) => (
              <>
                <b>{date}</b> - {context}
              </>
            ))}
          />
          <Section heading="Risks" lines={summary.risks} />
        </div>
      )}
    </Box>
  )
}
