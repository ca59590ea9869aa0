import { EditorSelection, type Text } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { localTextStorage } from '#core/platform/index.ts'
import { isLockedFilePath } from '#shared/paths/index.ts'

/** Line and column are still close to the right place when another program has changed the note. */
interface Place {
  path: string
  line: number
  column: number
  /** The first visible line, and how many pixels of it are hidden above. Null if the note is not scrolled. */
  top: { line: number; hidden: number } | null
}

const KEY = 'yorv.places'
const MOST_TABS = 200

/** By path, for tabs that have not shown the note. Not stored, since it would tell which notes were read. */
const lastPlaces = new Map<string, Place>()

function readPlaces(): [tabId: string, place: Place][] {
  try {
    const places: unknown = JSON.parse(localTextStorage.get(KEY) ?? '[]')
    return Array.isArray(places) ? places : []
  } catch {
    return []
  }
}

function topOf(view: EditorView): Place['top'] {
  const edge = view.scrollDOM.getBoundingClientRect().top
  const { from } = view.lineBlockAtHeight(edge - view.documentTop)
  // Scrolling to a line uses the position of its words, not of the line's box, so this has to measure the same.
  const top = view.coordsAtPos(from)?.top ?? edge
  return { line: view.state.doc.lineAt(from).number, hidden: edge - top }
}

/** Keeps the place of a tab in its note, for the next start of the program and for other tabs. */
export function keepPlace(tabId: string, path: string, view: EditorView, isScrolled: boolean): void {
  if (isLockedFilePath(path)) return
  const { doc, selection } = view.state
  const line = doc.lineAt(selection.main.head)
  const place: Place = {
    path,
    line: line.number,
    column: selection.main.head - line.from,
    top: isScrolled ? topOf(view) : null,
  }
  lastPlaces.set(path, place)
  const others = readPlaces().filter(([id]) => id !== tabId)
  localTextStorage.set(KEY, JSON.stringify([...others, [tabId, place]].slice(-MOST_TABS)))
}

/** A tab that has not shown the note goes on where the user was last in it. */
export function findPlace(tabId: string, path: string, doc: Text) {
  const own = readPlaces().find(([id, place]) => id === tabId && place.path === path)?.[1]
  const place = own ?? lastPlaces.get(path)
  if (!place) return null
  const { line, column, top } = place
  const lineAt = (number: number) => doc.line(Math.min(Math.max(number, 1), doc.lines))
  const { from, to } = lineAt(line)
  return {
    isNew: !own,
    selection: EditorSelection.cursor(Math.min(from + column, to)),
    scrollTo: top ? EditorView.scrollIntoView(lineAt(top.line).from, { y: 'start', yMargin: -top.hidden }) : undefined,
  }
}
