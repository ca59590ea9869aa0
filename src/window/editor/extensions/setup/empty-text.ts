import type { Extension } from '@codemirror/state'
import { placeholder } from '@codemirror/view'
import { element } from '../element.ts'

/**
 * Shows a text while the note is empty. It is an element, because screen readers would read a string as the name of
 * every note, also of those with text.
 */
export const emptyText = (text: string): Extension => placeholder(() => element('span', '', text))
