import { indentUnit } from '@codemirror/language'
import type { EditorState, Text } from '@codemirror/state'
import { taskBox } from '#shared/markdown/index.ts'

export interface ListMarker {
  indent: string
  indentLen: number
  /** The marker with its task box and the spaces behind them. */
  markerFull: string
  isNumbered: boolean
  isBullet: boolean
  isTask: boolean
  /** The item's number, or 0 if the list has none. */
  number: number
  orderedDelimiter: string
  bulletChar: string
  /** The character in a task's brackets. */
  checkState: string
}

const forms = [
  /^(?<indent>\s*)(?<markerFull>(?<number>\d+)(?<orderedDelimiter>[.)])\s)/,
  new RegExp(String.raw`^(?<indent>\s*)(?<markerFull>(?<bulletChar>[-*+])\s+${taskBox('(?<checkState>[ xX/>])')}\s?)`),
  /^(?<indent>\s*)(?<markerFull>(?<bulletChar>[-*+])\s)/,
]

/** Matches a horizontal rule, such as "* * *". */
const rule = /^\s*([-*])(?:\s*\1){2,}\s*$/

export function parseListMarker(text: string): ListMarker | null {
  if (rule.test(text)) return null
  const kind = forms.findIndex((form) => form.test(text))
  if (kind < 0) return null
  const { indent = '', markerFull = '', ...found } = forms[kind]!.exec(text)!.groups!
  return {
    indent,
    indentLen: indent.length,
    markerFull,
    isNumbered: kind === 0,
    isTask: kind === 1,
    isBullet: kind === 2,
    number: Number(found.number ?? 0),
    orderedDelimiter: found.orderedDelimiter ?? '',
    bulletChar: found.bulletChar ?? '',
    checkState: found.checkState ?? '',
  }
}

export function listMarkerText(marker: ListMarker, number: number): string {
  if (marker.isNumbered) return `${number}${marker.orderedDelimiter} `
  return marker.isTask ? `${marker.bulletChar} [${marker.checkState}] ` : `${marker.bulletChar} `
}

const longestLookBack = 200

/** Returns the next number after the last item above with the same indentation. */
export function nextOrderedNumber(doc: Text, lineNumber: number, indentLength: number): number {
  for (let number = lineNumber - 1; number >= Math.max(1, lineNumber - longestLookBack); number--) {
    const marker = parseListMarker(doc.line(number).text)
    if (!marker || marker.indentLen < indentLength) break
    if (marker.indentLen === indentLength && marker.isNumbered) return marker.number + 1
  }
  return 1
}

/**
 * Returns how many characters of its indentation an item loses when it moves one level up. Some lists have fewer spaces
 * for a level than the editor's settings say, so the item never moves beyond the item that it belongs to.
 */
export function outdentLength(state: EditorState, lineNumber: number, { indent, indentLen }: ListMarker): number {
  const level = levelLength(state, indent)
  for (let number = lineNumber - 1; number >= Math.max(1, lineNumber - longestLookBack); number--) {
    const { text } = state.doc.line(number)
    const above = parseListMarker(text)
    if (above && above.indentLen < indentLen) return Math.min(level, indentLen - above.indentLen)
    if (!above && /^\S/.test(text)) break
  }
  return level
}

/** Returns how many characters one level of an indentation has. */
export function levelLength(state: EditorState, indent: string, unit = state.facet(indentUnit)): number {
  if (indent.startsWith('\t')) return 1
  return Math.min(indent.length, unit === '\t' ? state.tabSize : unit.length)
}
