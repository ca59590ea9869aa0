import type { EditorView } from '@codemirror/view'
import { plannerThemeName, sketchThumbnail } from '#core/drawings/index.ts'
import { createNewestOnly, throttledReload } from '#core/lib/index.ts'
import { notesController } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { errorText } from '#shared/result.ts'
import { element } from '../../extensions/element.ts'
import { consume } from '../../extensions/links-and-menus/pointer.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { onNoteChanged } from '#core/open-files/index.ts'
import { actionButton } from '../action-button.ts'
import { heightOf, keepRoom, measureDrawn } from '../../extensions/drawn-heights.ts'
import { icon } from '../icons.ts'
import { findDrawing } from './find-drawing.ts'
import '../embeds.css'

/** Keeps drawn drawings, so that a drawing reappears at once when the cursor leaves its embed. */
const known = new Map<string, string>()
const MOST_KNOWN = 30

function remember(key: string, svg: string) {
  known.delete(key)
  const [first] = known.keys()
  if (known.size >= MOST_KNOWN) known.delete(first!)
  known.set(key, svg)
}

const cleanups = new WeakMap<HTMLElement, () => void>()

/** Returns the drawing as SVG, or null if it is empty, protected or unreadable. */
async function drawFile(path: string): Promise<string | null> {
  const picture = await sketchThumbnail(path)
  return picture.kind === 'svg' ? picture.svg : null
}

/** A drawing in a note, with buttons that open it. */
export class DrawingWidget extends PlainWidget {
  readonly target: string
  readonly alias: string | null
  readonly theme = plannerThemeName()
  readonly getNotePath: () => string | null

  constructor(target: string, alias: string | null, getNotePath: () => string | null) {
    super()
    this.target = target
    this.alias = alias
    this.getNotePath = getNotePath
  }

  get #name() {
    const name = this.alias ?? this.target
    return name.slice(name.lastIndexOf('/') + 1) || this.target
  }

  override get estimatedHeight() {
    const height = heightOf(this.target)
    return height < 0 ? 200 : height
  }

  override toDOM(view: EditorView) {
    const container = element('span', 'cm-excalidraw-container')
    const preview = element('span', 'cm-excalidraw-preview')
    container.append(preview)
    container.addEventListener('mousedown', consume)
    if (this.#find(view)) this.#load(container, preview, view)
    else this.#tell(preview, 'error', 'Drawing not found', this.target)
    return container
  }

  /** Looked up each time, since the list of notes contains a new drawing only after a while. */
  #find = (view: EditorView) => findDrawing(this.target, view.state, this.getNotePath())

  #tell(preview: HTMLElement, state: 'error' | 'loading', label: string, detail = '') {
    preview.className = `cm-excalidraw-preview cm-excalidraw-${state}`
    preview.replaceChildren(element('span', 'cm-excalidraw-label', label), element('span', '', detail))
  }

  #load(container: HTMLElement, preview: HTMLElement, view: EditorView) {
    const keyOf = (path: string | null) => `${this.theme}|${path}`
    const startDrawing = createNewestOnly()
    let shown: string | null | undefined
    const show = (svg: string | null) => {
      if (svg === shown) return
      shown = svg
      preview.className = `cm-excalidraw-preview cm-excalidraw-${svg ? 'rendered' : 'empty'}`
      if (svg) preview.innerHTML = svg
      else preview.replaceChildren(icon('pen'), element('span', 'cm-excalidraw-label', this.#name))
      const [drawing] = preview.children
      if (svg) drawing?.setAttribute('aria-label', this.#name)
      if (svg) drawing?.setAttribute('role', 'img')
      preview.append(this.#actions(view))
    }
    const draw = async () => {
      const isCurrent = startDrawing()
      const path = this.#find(view)
      try {
        const svg = path && (await drawFile(path))
        if (svg) remember(keyOf(path), svg)
        else known.delete(keyOf(path))
        if (isCurrent()) show(svg)
      } catch (error) {
        console.error('[Excalidraw] Error loading preview:', error)
        if (!isCurrent()) return
        shown = undefined
        this.#tell(preview, 'error', 'Error loading drawing', errorText(error) || 'Unknown error')
      }
      measureDrawn(view, container, this.target)
    }

    keepRoom(container, this.target)
    const before = known.get(keyOf(this.#find(view)))
    if (before) show(before)
    else this.#tell(preview, 'loading', 'Loading drawing…')
    void draw()
    // Another window may be changing the drawing, so this doesn't draw after every change.
    const redrawing = throttledReload(draw, { pause: 200, every: 2000 })
    const stop = onNoteChanged((changed) => changed.path === this.#find(view) && redrawing.request())
    cleanups.set(container, () => {
      startDrawing()
      redrawing.cancel()
      stop()
    })
  }

  #actions(view: EditorView) {
    const bar = element('span', 'cm-excalidraw-actions')
    const add = (text: string, tip: string, shape: 'pen' | 'open', open: (path: string) => void) => {
      const button = actionButton('cm-excalidraw-action-btn', text, () => {
        const path = this.#find(view)
        if (path) open(path)
      })
      button.dataset.tip = tip
      button.prepend(icon(shape))
      bar.append(button)
    }
    add('Edit here', 'Edit in modal overlay', 'pen', (filePath) =>
      sendWindowEvent('excalidraw-modal-open', { filePath }),
    )
    add('Open tab', 'Open in new tab', 'open', (path) => notesController.open(path, 'read', true, 'excalidraw'))
    return bar
  }

  override destroy(container: HTMLElement) {
    cleanups.get(container)?.()
  }

  override ignoreEvent() {
    return true
  }
}
