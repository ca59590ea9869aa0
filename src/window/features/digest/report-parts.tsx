import { Share2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Icon, IconButton, ViewHeader, type IconShape } from '#core/ui/index.ts'
import { navigationController } from '#core/workspace/index.ts'
import styles from './report.module.css'

interface ReportPageProps {
  title: string
  icon: IconShape
  children: ReactNode
}

/** The frame of a report about the vault. */
export const ReportPage = ({ title, icon, children }: ReportPageProps) => (
  <>
    <ViewHeader title={title} icon={icon} />
    <div className={styles.page}>
      <article className={styles.report}>{children}</article>
    </div>
  </>
)

interface ReportHeaderProps {
  title: string
  /** The line under the title. */
  fact: string
  /** Without it there is nothing to share. */
  onShare?(): void
}

export const ReportHeader = ({ title, fact, onShare }: ReportHeaderProps) => (
  <header>
    <div>
      <h2>{title}</h2>
      <p className="number">{fact}</p>
    </div>
    <span className="end" />
    {onShare && (
      <Button icon={Share2} onClick={onShare}>
        Share
      </Button>
    )}
    <IconButton icon={X} label="Close" onClick={() => navigationController.setCurrentView('files')} />
  </header>
)

const SectionHeading = ({ icon, title }: { icon: IconShape; title: string }) => (
  <h3 className="caption">
    <Icon of={icon} />
    {title}
  </h3>
)

interface ReportSectionProps {
  icon: IconShape
  title: string
  children: ReactNode
}

/** A part of a report. Its heading stands in the margin. */
export const ReportSection = ({ icon, title, children }: ReportSectionProps) => (
  <section className={styles.section} aria-label={title}>
    <SectionHeading icon={icon} title={title} />
    <div>{children}</div>
  </section>
)
