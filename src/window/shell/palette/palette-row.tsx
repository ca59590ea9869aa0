import { CornerDownLeft } from 'lucide-react'
import { Icon, Keys, type IconShape } from '#core/ui/index.ts'
import type { PaletteWording } from './palette-wording.ts'

export interface PaletteRowProps {
  title: string
  description?: string
  icon?: IconShape
  shortcut?: string
  /** Its place among all rows. */
  index: number
  isSelected: boolean
  wording: PaletteWording
  onClick(): void
}

export function PaletteRow({
  title,
  description,
  icon,
  shortcut,
  index,
  isSelected,
  wording,
  onClick,
}: PaletteRowProps) {
  const { isPlain } = wording
  return (
    <button
      type="button"
      id={`palette-${index}`}
      className="row"
      role="option"
      aria-selected={isSelected}
      data-index={index}
      tabIndex={-1}
      onClick={onClick}
    >
      {isPlain ? <span className="marker">{isSelected ? '>' : ' '}</span> : icon && <Icon of={icon} />}
      <span className="cut">
        {title}
        {!isPlain && description && <small className="cut">{description}</small>}
      </span>
      {shortcut && <Keys>{isPlain ? `[${shortcut}]` : shortcut}</Keys>}
      {!shortcut && isSelected && !isPlain && <Icon of={CornerDownLeft} turns />}
    </button>
  )
}
