import type { LineDecorator } from './live-preview/index.ts'
import { decorateListLine } from './lists/list-line.ts'
import { decorateTaskLine } from './tasks/task-line.ts'

/** Asked in this order for each visible line outside of code; the first that knows the line has it. */
export const lineDecorators: readonly LineDecorator[] = [decorateTaskLine, decorateListLine]
