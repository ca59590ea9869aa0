import type { RightBarProps } from '../frame/areas.ts'

export const RightBar = (_props: RightBarProps) => null
