import { Decoration } from '@codemirror/view'

/**
 * Where a selection end goes that touches hidden syntax: 1 to the end of the range, -1 to its start, "line-start"
 * to its start when the selection spans lines.
 */
export type RevealSide = 1 | -1 | 'line-start'

/** Hides a range of one line. */
export const hiddenRange = Decoration.replace({})

export const hiddenBefore = Decoration.replace({ yorvRevealSide: -1 satisfies RevealSide })
export const hiddenAfter = Decoration.replace({ yorvRevealSide: 1 satisfies RevealSide })
export const hiddenLinePrefix = Decoration.replace({ yorvRevealSide: 'line-start' satisfies RevealSide })

/** Syntax that is shown because the cursor is near: dimmed, never removed. */
export const dimmedSyntax = Decoration.mark({ class: 'cm-md-syntax' })
