import type { Extension } from '@codemirror/state'
import { placeholder } from '@codemirror/view'
import { element } from '../element.ts'

/** Shown while nothing is written. Given as a string, it would be what screen readers call every text, also a full one. */
export const emptyText = (text: string): Extension => placeholder(() => element('span', '', text))
