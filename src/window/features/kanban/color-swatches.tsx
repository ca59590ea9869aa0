import { KANBAN_BOARD_COLORS } from '#core/kanban/index.ts'
import { colorStyle, knownColor } from './board-colors.ts'
import styles from './kanban.module.css'

export const ColorSwatches = ({ color, onChoose }: { color: string; onChoose(color: string): void }) => (
  <div className={styles.swatches} role="group" aria-label="Color">
    {KANBAN_BOARD_COLORS.map((known) => (
      <button
        key={known}
        type="button"
        className={styles.swatch}
        aria-label={known}
        aria-pressed={known === knownColor(color)}
        style={colorStyle(known)}
        onClick={() => onChoose(known)}
      />
    ))}
  </div>
)
