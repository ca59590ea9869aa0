import type { ReactNode } from 'react'
import { Card } from '#core/ui/index.ts'
import styles from './report.module.css'

interface FigureTilesProps {
  tiles: readonly { label: string; value: string | number; note?: ReactNode }[]
  isOneColumnWhenNarrow?: boolean
}

/** Large figures side by side. */
export const FigureTiles = ({ tiles, isOneColumnWhenNarrow }: FigureTilesProps) => (
  <div className={`${styles.figures} ${isOneColumnWhenNarrow ? styles.stacked : ''}`}>
    {tiles.map(({ label, value, note }) => (
      <Card key={label}>
        <span>{label}</span>
        <b className="number">{value}</b>
        {note}
      </Card>
    ))}
  </div>
)
