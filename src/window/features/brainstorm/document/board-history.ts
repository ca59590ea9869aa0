import { isSame, mergeBoards, type BrainstormBoard, type BrainstormNode } from '#shared/brainstorm/index.ts'

/** What the user has done at once, such as a drag. */
export interface BoardStep {
  before: BrainstormBoard
  after: BrainstormBoard
  act: object | undefined
  /** How many moves of files the boards of this step know. */
  moves: number
}

interface Turned {
  board: BrainstormBoard
  /** The cards that have changed with it, as they are now or last were. */
  cards: readonly BrainstormNode[]
}

interface Item {
  id: string
}

type BoardChange = (board: BrainstormBoard) => BrainstormBoard

const MOST_STEPS = 100

/** Whether only the view was moved. */
const hasSameItems = (one: BrainstormBoard, other: BrainstormBoard) =>
  one.nodes === other.nodes && one.edges === other.edges

/** Everything that was added, removed or changed. The time of a change alone is none. */
function changedItems<One extends Item>(before: readonly One[], after: readonly One[]): One[] {
  const old = new Map(before.map((item) => [item.id, item]))
  const changed = after.filter((item) => {
    const was = old.get(item.id)
    old.delete(item.id)
    const members = Object.keys({ ...was, ...item }) as (keyof One)[]
    return !was || members.some((key) => key !== 'updatedAt' && !isSame(was[key], item[key]))
  })
  return [...changed, ...old.values()]
}

/** Without what others have deleted since, which stays deleted. */
function stillThere<One extends Item>(items: readonly One[], after: readonly One[], now: readonly One[]): One[] {
  const gone = new Set(after.map(({ id }) => id))
  for (const { id } of now) gone.delete(id)
  return items.filter(({ id }) => !gone.has(id))
}

/** Returns the board without what was changed between the first two. What others have changed since stays. */
function without(before: BrainstormBoard, after: BrainstormBoard, board: BrainstormBoard): BrainstormBoard {
  const nodes = stillThere(before.nodes, after.nodes, board.nodes)
  const edges = stillThere(before.edges, after.edges, board.edges)
  return mergeBoards(after, { ...before, nodes, edges, viewport: after.viewport }, board)
}

/** What the user has done on a board, to be taken back and done again. Changes by others are no part of it. */
export class BoardHistory {
  #done: BoardStep[] = []
  #undone: BoardStep[] = []
  #moves: BoardChange[] = []

  get isEmpty(): boolean {
    return !this.#done.length && !this.#undone.length
  }

  has(step: BoardStep): boolean {
    return this.#done.includes(step) || this.#undone.includes(step)
  }

  /** Changes of the same act are one step, unless others have changed the board meanwhile. */
  add(before: BrainstormBoard, after: BrainstormBoard, act?: object): BoardStep | undefined {
    if (hasSameItems(before, after)) return undefined
    this.#undone = []
    const last = this.#done.at(-1)
    if (act && last?.act === act && hasSameItems(last.after, before)) return Object.assign(last, { after })
    const step = { before, after, act, moves: this.#moves.length }
    this.#done.push(step)
    if (this.#done.length > MOST_STEPS) this.#done.shift()
    return step
  }

  /** A card that comes back later has to find its file. */
  fileMoved(follow: BoardChange): void {
    if (!this.isEmpty) this.#moves.push(follow)
  }

  /** Takes back the last step, or the given one. Returns null if there is none. */
  undo(board: BrainstormBoard, step?: BoardStep): Turned | null {
    if (step) return this.#done.includes(step) ? this.#turn(board, step, this.#done, this.#undone) : null
    return this.#turnLast(board, this.#done, this.#undone)
  }

  redo(board: BrainstormBoard): Turned | null {
    return this.#turnLast(board, this.#undone, this.#done)
  }

  /** Some steps have changed nothing that the user sees, such as a drag that was given up. */
  #turnLast(board: BrainstormBoard, from: BoardStep[], to: BoardStep[]): Turned | null {
    for (let step; (step = from.at(-1));) {
      const turned = this.#turn(board, step, from, to)
      if (turned) return turned
    }
    return null
  }

  #turn(board: BrainstormBoard, step: BoardStep, from: BoardStep[], to: BoardStep[]): Turned | null {
    from.splice(from.indexOf(step), 1)
    const follow = (old: BrainstormBoard) => this.#moves.slice(step.moves).reduce((at, change) => change(at), old)
    const turned = without(follow(step.before), follow(step.after), board)
    const cards = changedItems(board.nodes, turned.nodes)
    const edges = changedItems(board.edges, turned.edges)
    if (!cards.length && !edges.length) return null
    to.push(Object.assign(step, { before: board, after: turned, act: undefined, moves: this.#moves.length }))
    const ends = new Set(edges.flatMap((edge) => [edge.from, edge.to]))
    return { board: turned, cards: cards.length ? cards : turned.nodes.filter(({ id }) => ends.has(id)) }
  }

  clear(): void {
    this.#done = []
    this.#undone = []
    this.#moves = []
  }
}
