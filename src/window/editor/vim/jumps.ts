import { Vim, type CodeMirror } from '@replit/codemirror-vim'

type JumpList = ReturnType<typeof Vim.getVimGlobalState_>['jumpList']
type Marker = ReturnType<CodeMirror['setBookmark']>

const largestCount = 100

/** The jumps in one note, the oldest first. Markers whose text was deleted find nothing. */
interface Jumps {
  markers: Marker[]
  /** Where among them the user is. */
  at: number
}

const jumpsOf = new WeakMap<object, Jumps>()

function jumpsIn(cm: object): Jumps {
  const jumps = jumpsOf.get(cm) ?? { markers: [], at: -1 }
  jumpsOf.set(cm, jumps)
  const isLeft = (marker: Marker) => marker.find() !== null
  jumps.at = jumps.markers.slice(0, jumps.at + 1).filter(isLeft).length - 1
  jumps.markers = jumps.markers.filter(isLeft)
  return jumps
}

function follow(cm: object, offset: number) {
  const jumps = jumpsIn(cm)
  const at = Math.max(0, Math.min(jumps.at + offset, jumps.markers.length - 1))
  return { jumps, at, marker: jumps.markers[at] }
}

const jumpList: JumpList = {
  cachedCursor: undefined,
  add(cm, from, to) {
    const jumps = jumpsIn(cm)
    const last = jumps.markers[jumps.at]?.find()
    for (const marker of jumps.markers.splice(jumps.at + 1)) marker.clear()
    const isKnown = last?.line === from.line && last.ch === from.ch
    jumps.markers.push(...(isKnown ? [to] : [from, to]).map((place) => (cm as CodeMirror).setBookmark(place)))
    for (const marker of jumps.markers.splice(0, jumps.markers.length - largestCount)) marker.clear()
    jumps.at = jumps.markers.length - 1
  },
  find: (cm, offset) => follow(cm, offset).marker?.find(),
  move(cm, offset) {
    const { jumps, at, marker } = follow(cm, offset)
    jumps.at = at
    return marker
  },
}

/**
 * Gives each note a list of jumps of its own. The vim layer has one for all, and every command that jumps would throw
 * once the list holds a place behind the end of the note that is open now.
 */
export function separateJumps() {
  Vim.getVimGlobalState_().jumpList = jumpList
}

/** "*" notes where it began for the jump that follows. If it finds nothing, the next jump must not begin there. */
export const forgetBeginning = () => delete jumpList.cachedCursor
