import { Card } from '#core/ui/index.ts'
import type { SignatureStat } from '#shared/channels/digest.ts'
import styles from './report.module.css'

/** The last section of a report: one figure to remember. */
export const DigestHighlightStat = ({ stat: { label, value, description } }: { stat: SignatureStat }) => (
  <section className={styles.section} aria-label={label}>
    <Card className={styles.highlight}>
      <span className="caption">{label}</span>
      <b>{value}</b>
      <span>{description}</span>
    </Card>
  </section>
)
