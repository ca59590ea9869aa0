import { createLucideIcon } from 'lucide-react'

/** A box that is filled up to its middle. */
export const HalfSquare = createLucideIcon('half-square', [
  ['rect', { width: '18', height: '18', x: '3', y: '3', rx: '2', key: 'box' }],
  ['path', { d: 'M12 3H5a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h7z', fill: 'currentColor', key: 'half' }],
])
