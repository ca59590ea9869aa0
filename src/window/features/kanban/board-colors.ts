import type { CSSProperties } from 'react'
import { KANBAN_BOARD_COLORS, type BoardColor } from '#core/kanban/index.ts'

const VALUES: Record<BoardColor, string> = {
  blue: '#3b82f6',
  purple: '#8b5cf6',
  teal: '#14b8a6',
  amber: '#f59e0b',
  rose: '#f43f5e',
  slate: '#64748b',
}

/** Returns a default colour if another program has written an unknown one. */
export const knownColor = (color: string): BoardColor => KANBAN_BOARD_COLORS.find((known) => known === color) ?? 'blue'

export const colorStyle = (color: string) => ({ '--kind': VALUES[knownColor(color)] }) as CSSProperties
