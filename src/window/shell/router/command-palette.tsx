import type { CommandPaletteProps } from '../frame/areas.ts'

export const CommandPalette = (_props: CommandPaletteProps) => null
