import { isolateHistory } from '@codemirror/commands'
import {
  ChangeSet,
  StateField,
  Transaction,
  type ChangeSpec,
  type EditorState,
  type TransactionSpec,
} from '@codemirror/state'
import type { ChangeOrigin } from '../../session/note-session-ports.ts'

interface Place {
  from: number
  to: number
}

/** Replacing all matches may change thousands of places. */
const MOST_PLACES_OF_A_STEP = 100

const isStep = (transaction: Transaction) => transaction.annotation(Transaction.addToHistory) !== false

function changedPlaces(changes: ChangeSet): Place[] {
  const places: Place[] = []
  changes.iterChangedRanges((_fromA, _toA, from, to) => places.push({ from, to }))
  const [first, last] = [places[0], places.at(-1)]
  return places.length > MOST_PLACES_OF_A_STEP ? [{ from: first!.from, to: last!.to }] : places
}

/** Where undoing and redoing would change the text. */
export const placesOfSteps = StateField.define<readonly Place[]>({
  create: () => [],
  update(places, transaction) {
    const { docChanged, changes } = transaction
    if (!docChanged) return places
    const isOwn = isStep(transaction)
    const mapped = places.map(({ from, to }) => {
      const start = changes.mapPos(from, isOwn ? -1 : 1)
      return { from: start, to: Math.max(start, changes.mapPos(to, isOwn ? 1 : -1)) }
    })
    if (!isOwn) return mapped
    const isKnown = (place: Place) => mapped.some(({ from, to }) => from <= place.from && place.to <= to)
    const added = changedPlaces(changes).filter((place) => !isKnown(place))
    const isWithinAdded = (place: Place) => added.some(({ from, to }) => from <= place.from && place.to <= to)
    return added.length ? [...mapped.filter((place) => !isWithinAdded(place)), ...added] : mapped
  },
  toJSON: (places) => places,
  fromJSON: (places) => places as Place[],
})

/** Whether others have replaced or deleted what a step has written, or what stands around the place of a deleted word. */
const meets = (places: readonly Place[], from: number, to: number) =>
  places.some((place) => from < place.to && place.from < to && (from < place.from || place.from < place.to))

/** Returns the link whose name the change replaces, if there is one. */
function linkAround({ doc }: EditorState, from: number, to: number, insert: string): Place | null {
  const line = doc.lineAt(from)
  const start = from - line.from < 2 ? -1 : line.text.lastIndexOf('[[', from - line.from - 2)
  const end = line.text.indexOf(']]', to - line.from)
  if (start < 0 || end < 0 || to > line.to || /[[\]\n]/.test(line.text.slice(start + 2, end) + insert)) return null
  return { from: line.from + start, to: line.from + end + 2 }
}

/**
 * If links get other names, each changes as a whole: undoing what had inserted it then leaves all of it, and no name without
 * its brackets. Returns null if anything else has changed, too.
 */
function renamedLinks(state: EditorState, changes: ChangeSet): ChangeSet | null {
  const links = new Map<number, Place>()
  let isOnly = true
  changes.iterChanges((from, to, _fromB, _toB, insert) => {
    const link = isOnly ? linkAround(state, from, to, insert.toString()) : null
    if (link) links.set(link.from, link)
    else isOnly = false
  })
  if (!isOnly) return null
  const renamed = changes.apply(state.doc)
  const specs = Array.from(links.values(), ({ from, to }) => ({
    from,
    to,
    insert: renamed.slice(changes.mapPos(from), changes.mapPos(to)),
  }))
  return ChangeSet.of(specs, changes.length)
}

/** Parts the changes: what was changed in the same lines or in neighbouring ones stays together. */
function partChanges(state: EditorState, changes: ChangeSet): { steps: ChangeSet; others: ChangeSet } {
  const places = state.field(placesOfSteps, false) ?? []
  const groups: { lastLine: number; isStep: boolean; changes: ChangeSpec[] }[] = []
  changes.iterChanges((from, to, _fromB, _toB, insert) => {
    const [firstLine, lastLine] = [from, to].map((place) => state.doc.lineAt(place).number) as [number, number]
    let group = groups.at(-1)
    if (!group || firstLine > group.lastLine + 1) groups.push((group = { lastLine, isStep: false, changes: [] }))
    group.lastLine = lastLine
    group.isStep ||= meets(places, from, to)
    group.changes.push({ from, to, insert })
  })
  const join = (isWanted: boolean) =>
    ChangeSet.of(
      groups.flatMap((group) => (group.isStep === isWanted ? group.changes : [])),
      changes.length,
    )
  return { steps: join(true), others: join(false) }
}

const asStep = [Transaction.remote.of(true), isolateHistory.of('full')]
const asNoStep = [Transaction.remote.of(true), Transaction.addToHistory.of(false)]

/**
 * For changes that were not typed in this editor. The user can take back what he has done on another screen, but not what
 * others have changed, unless this was in his own words: undoing only his part would leave pieces of both.
 */
export function followedChanges(
  state: EditorState,
  changes: ChangeSet,
  origin: ChangeOrigin,
): (TransactionSpec & { changes: ChangeSet })[] {
  if (origin === 'screen') return [{ changes, annotations: asStep }]
  // The old name leads nowhere, so it never comes back.
  const links = origin === 'file' ? renamedLinks(state, changes) : null
  if (links) return [{ changes: links, annotations: asNoStep }]
  const { steps, others } = partChanges(state, changes)
  return [
    { changes: others, annotations: asNoStep },
    { changes: steps.map(others), annotations: asStep },
  ].filter((part) => !part.changes.empty)
}
