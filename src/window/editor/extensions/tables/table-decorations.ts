import type { Extension } from '@codemirror/state'

/** Tables stand as text until they are drawn. */
export const tableDecorations: Extension = []
