import { DRAWING_SOURCE, type DrawingElement, type ExcalidrawScene } from '#core/drawings/index.ts'

type View = ExcalidrawScene['appState']

/** What the whiteboard shows. It changes its elements in place. */
export interface ShownDrawing {
  elements: readonly DrawingElement[]
  appState: View
  files: Record<string, unknown>
}

interface KnownElement {
  version: string
  /** The element as the whiteboard shows it, with fields that other programs may leave out. */
  shown: string
  /** The element as the file contains it. */
  stored: DrawingElement
}

type Counted = DrawingElement & { version?: number; versionNonce?: number; updated?: number; status?: string }

/** The whiteboard counts versions and marks missing pictures by itself; neither is a change. */
function contentOf(element: DrawingElement): string {
  const { version: _version, versionNonce: _nonce, updated: _updated, status: _status, ...content } = element as Counted
  return JSON.stringify(content)
}

const viewOf = ({ viewBackgroundColor, gridSize }: View): View => ({ viewBackgroundColor, gridSize })
const differences = (before: View, after: View): View =>
  Object.fromEntries(Object.entries(after).filter(([key, value]) => value !== before[key as keyof View]))

/** Two whiteboards may count to the same version, so each change also has a random number. */
const versionOf = (element: DrawingElement) => {
  const { version, versionNonce } = element as Counted
  return `${version} ${versionNonce}`
}
const isLive = ({ isDeleted }: DrawingElement) => !isDeleted
const byId = (elements: readonly DrawingElement[]) => new Map(elements.map((element) => [element.id, element]))

/** Pictures that were deleted go, but nothing that another program keeps in its file. */
function filesToStore(
  { elements, files }: ExcalidrawScene,
  next: readonly DrawingElement[],
  shown: ShownDrawing['files'],
): Record<string, unknown> {
  const idsIn = (all: readonly DrawingElement[]) => new Set(all.filter(isLive).map(({ fileId }) => fileId))
  const [before, now] = [idsIn(elements), idsIn(next)]
  const kept = Object.entries({ ...files, ...shown }).filter(([id]) => now.has(id) || (id in files && !before.has(id)))
  return Object.fromEntries(kept)
}

/**
 * A drawing as its file has it, beside what the whiteboard made of it. Finds what the user has changed since, so that
 * opening a file changes nothing, and elements that nobody touched stay as another program wrote them.
 */
export class DrawingBaseline {
  readonly scene: ExcalidrawScene
  readonly #known: Map<string, KnownElement>
  readonly #order: string
  readonly #view: View

  constructor(
    scene: ExcalidrawScene,
    { elements, appState }: Pick<ShownDrawing, 'elements' | 'appState'>,
    before?: DrawingBaseline,
  ) {
    const stored = byId(scene.elements)
    const live = elements.filter(isLive)
    this.scene = scene
    this.#known = new Map(
      live.map((element) => {
        const version = versionOf(element)
        const known = before && before.#known.get(element.id)
        const shown = known && known.version === version ? known.shown : contentOf(element)
        return [element.id, { version, shown, stored: stored.get(element.id) ?? element }]
      }),
    )
    this.#order = live.map(({ id }) => id).join()
    this.#view = viewOf(appState)
  }

  #isSame(element: DrawingElement): boolean {
    const known = this.#known.get(element.id)
    return known !== undefined && (known.version === versionOf(element) || known.shown === contentOf(element))
  }

  /** The user can have deleted only what the whiteboard has shown. What it can't show, or hasn't yet, stays in the file. */
  #withHidden(live: readonly DrawingElement[]): DrawingElement[] {
    const all = [...live]
    const places = new Map(live.map(({ id }, place) => [id, place]))
    let place = all.length
    for (const element of this.scene.elements.toReversed()) {
      const { id } = element
      if (places.has(id)) place = places.get(id)!
      else if (isLive(element) && !this.#known.has(id)) all.splice(place, 0, element)
    }
    return all
  }

  /** What to save, and the baseline once that is done; null if nothing was changed. */
  changes(shown: ShownDrawing): { scene: ExcalidrawScene; saved: DrawingBaseline } | null {
    const live = shown.elements.filter(isLive)
    const { appState } = this.scene
    const changedView = differences(this.#view, viewOf(shown.appState))
    const isSameOrder = live.map(({ id }) => id).join() === this.#order
    if (!Object.keys(changedView).length && isSameOrder && live.every((element) => this.#isSame(element))) return null
    const elements = this.#withHidden(
      live.map((element) => (this.#isSame(element) ? this.#known.get(element.id)!.stored : structuredClone(element))),
    )
    const scene: ExcalidrawScene = {
      ...this.scene,
      type: 'excalidraw',
      version: 2,
      source: DRAWING_SOURCE,
      elements,
      appState: { ...appState, ...changedView },
      files: filesToStore(this.scene, elements, shown.files),
    }
    return { scene, saved: new DrawingBaseline(scene, shown, this) }
  }

  /**
   * Takes in what others have written. What the user has changed stays; `restored` are the elements of the other scene
   * as the whiteboard shows them.
   */
  merge(
    theirs: ExcalidrawScene,
    restored: readonly DrawingElement[],
    shown: ShownDrawing,
  ): { shown: ShownDrawing; baseline: DrawingBaseline } {
    const mine = byId(shown.elements.filter(isLive))
    const theirElements = byId(theirs.elements.filter(isLive))
    const isTheirChange = (id: string) =>
      JSON.stringify(theirElements.get(id)) !== JSON.stringify(this.#known.get(id)?.stored)
    /** Untouched elements stay the same objects, so that a selection or a stroke goes on. */
    const current = restored.filter(isLive).map((element) => {
      const own = mine.get(element.id)
      return own && this.#isSame(own) && !isTheirChange(element.id) ? own : element
    })
    const merged = current.flatMap((element) => {
      const own = mine.get(element.id)
      if (own) return [this.#isSame(own) ? element : own]
      return this.#known.has(element.id) && !isTheirChange(element.id) ? [] : [element]
    })
    for (const own of mine.values()) {
      if (!theirElements.has(own.id) && !this.#isSame(own)) merged.push(own)
    }
    const view = { ...this.#view, ...differences(viewOf(this.scene.appState), viewOf(theirs.appState)) }
    return {
      shown: {
        elements: merged,
        appState: { ...view, ...differences(this.#view, viewOf(shown.appState)) },
        files: { ...theirs.files, ...shown.files },
      },
      baseline: new DrawingBaseline(theirs, { elements: current, appState: view }),
    }
  }
}
