import type { LineDecorator } from '../live-preview/index.ts'

/** Declines every line until lists are drawn. */
export const decorateListLine: LineDecorator = () => false
