import { hoverTooltip, type EditorView, type Tooltip, type TooltipView } from '@codemirror/view'
import { once } from '#core/lib/once.ts'
import { stripKnownNoteSuffix } from '#core/note-files/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { isBoardPath, isDrawingPath, isLockedFilePath, pathBaseName } from '#shared/paths/index.ts'
import { element } from '../../extensions/element.ts'
import { linkResolver } from '../../extensions/links-and-menus/link-resolver.ts'
import { wikilinkAt } from '../../extensions/links-and-menus/wikilink-target.ts'
import { readNoteCached } from './note-texts.ts'
import { previewText } from './preview-text.ts'
import { showText } from './shown-text.ts'

const DELAY_MS = 350
const clearOfUnderline = { x: 0, y: 4 }

/** Reports once for each window that the preview is used. */
const trackShown = once(() => {
  trackEvent('wikilink_hover_preview_shown')
  return true
})

type Fill = (body: HTMLElement, card: HTMLElement, view: EditorView) => (() => void) | void

/** A card under the name of a file; `fill` may return what ends it. */
const cardOf =
  (path: string, fill: Fill) =>
  (view: EditorView): TooltipView => {
    const card = element('div', 'cm-wikilink-preview')
    const body = element('div', 'cm-wikilink-preview-body')
    card.append(element('div', 'cm-wikilink-preview-title', stripKnownNoteSuffix(pathBaseName(path))), body)
    card.addEventListener('mousedown', (event) => event.stopPropagation())
    const end = fill(body, card, view)
    return { dom: card, resize: false, offset: clearOfUnderline, destroy: () => end?.() }
  }

const message = (text: string) => element('div', 'cm-wikilink-preview-empty', text)

async function drawingCard(path: string) {
  const { mtimeKey, sketchThumbnail } = await import('#core/drawings/index.ts')
  const modified = findNote(appStore.getState().notes, path)?.modified
  const picture = await sketchThumbnail(path, mtimeKey(modified))
  return cardOf(path, (body, card) => {
    card.classList.add('is-sketch')
    if (picture.kind === 'empty') return body.append(message('This sketch is empty'))
    const sketch = element('div', 'cm-wikilink-preview-sketch')
    sketch.innerHTML = picture.svg
    body.append(sketch)
  })
}

async function noteCard(path: string, anchor: string) {
  const note = await readNoteCached(path)
  if (!note) return null
  const { text, isCut } = previewText(note, anchor)
  return cardOf(path, (body, card, view) => {
    if (!text.trim()) return body.append(message('This note is empty'))
    if (isCut) card.append(element('div', 'cm-wikilink-preview-more', 'Click the link to read the rest'))
    return showText(body, { path, text, label: 'Preview' }, view).destroy
  })
}

async function findCard(view: EditorView, position: number): Promise<Tooltip | null> {
  const link = wikilinkAt(view.state.doc, position)
  const place = link && view.state.facet(linkResolver)(link.target)
  if (!place || isLockedFilePath(place.path) || isBoardPath(place.path)) return null
  const isDrawing = isDrawingPath(place.path)
  try {
    const create = await (isDrawing ? drawingCard(place.path) : noteCard(place.path, place.anchor))
    if (!create) return null
    trackShown()
    return { pos: link.from, end: link.to, above: true, create }
  } catch (error) {
    console.error(`[WikilinkHoverPreview] Error ${isDrawing ? 'rendering sketch' : 'reading note'}:`, error)
    return null
  }
}

/** Shows the beginning of a note while the pointer rests on a link to it. */
export const wikilinkHoverPreview = hoverTooltip(findCard, { hoverTime: DELAY_MS, hideOnChange: true })
