import type { LineDecorator } from '../live-preview/index.ts'

/** Declines every line until tasks are drawn. */
export const decorateTaskLine: LineDecorator = () => false
