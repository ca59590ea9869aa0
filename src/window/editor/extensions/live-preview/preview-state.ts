import { Facet, StateEffect } from '@codemirror/state'

const anyTrue = (values: readonly boolean[]) => values.some(Boolean)

/** The note is shown finished: no syntax is revealed anywhere. */
export const previewModeFacet = Facet.define<boolean, boolean>({ combine: anyTrue })

/** In preview mode a single line break is drawn as a space. */
export const strictLineBreaksFacet = Facet.define<boolean, boolean>({ combine: anyTrue })

/** Something outside of the text has changed what it looks like, such as the vault's notes. */
export const forceLivePreviewRefresh = StateEffect.define<null>()
