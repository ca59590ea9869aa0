import type { EditorView } from '@codemirror/view'
import { errorText } from '#shared/result.ts'
import { element } from '../../extensions/element.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { heightOf, keepRoom, measureDrawn } from '../../extensions/drawn-heights.ts'
import type { DrawnDiagram } from './draw-diagram.ts'
import { DiagramTooLarge, drawInFrame } from './diagram-frame.ts'
import { diagramTheme } from './diagram-theme.ts'

/** Keeps drawn diagrams, so that a diagram reappears at once when the cursor leaves its text. */
const known = new Map<string, HTMLImageElement>()
const MOST_KNOWN = 50

function remember(key: string, picture: HTMLImageElement) {
  const [oldest] = known.keys()
  const replaced = known.has(key) ? key : known.size < MOST_KNOWN ? null : oldest!
  if (replaced !== null) {
    URL.revokeObjectURL(known.get(replaced)!.src)
    known.delete(replaced)
  }
  known.set(key, picture)
}

/** A wider diagram scrolls, since its words could not be read any more. */
const SMALLEST_SCALE = 0.7

/** Whatever a diagram names, a picture loads nothing. */
async function pictureOf({ svg, width, height, words }: DrawnDiagram): Promise<HTMLImageElement> {
  const picture = new Image()
  picture.alt = words
  picture.draggable = false
  picture.style.cssText = `width:${width}px;min-width:${width * SMALLEST_SCALE}px;aspect-ratio:${width}/${height}`
  picture.src = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }))
  await picture.decode()
  return picture
}

/** Returns the line of an error that says what is wrong. */
const errorDetail = (error: unknown): string =>
  errorText(error)
    .replace(/^[^]*?Parse error on line \d+:\s*/, 'Parse error: ')
    .split('\n', 1)[0]!
    .trim() || 'Invalid diagram syntax'

/** The elements of diagrams that left the editor before they were drawn. */
const abandoned = new WeakSet<HTMLElement>()

export class DiagramWidget extends PlainWidget {
  readonly text: string
  readonly theme: string

  constructor(text: string, theme: string) {
    super()
    this.text = text
    this.theme = theme
  }

  override get estimatedHeight() {
    const known = heightOf(this.text)
    return known < 0 ? 100 : known
  }

  override toDOM(view: EditorView) {
    const key = `${this.theme}\n${this.text}`
    const container = element('span', 'cm-mermaid-container')
    const diagram = element('span', 'cm-mermaid-diagram scroll-shown cm-mermaid-loading', 'Rendering diagram…')
    container.append(diagram)

    const show = (picture: HTMLImageElement) => {
      diagram.replaceChildren(picture.cloneNode())
      diagram.classList.replace('cm-mermaid-loading', 'cm-mermaid-rendered')
    }
    const fail = (error: unknown) => {
      diagram.classList.replace('cm-mermaid-loading', 'cm-mermaid-error')
      const [label, detail] =
        error instanceof DiagramTooLarge
          ? ['Diagram Too Large', 'Yorv stopped drawing it, since it took too long.']
          : ['Mermaid Syntax Error', errorDetail(error)]
      const message = element('span', 'cm-mermaid-error-message')
      message.append(
        element('span', 'cm-mermaid-error-label', label),
        element('span', 'cm-mermaid-error-detail', detail),
      )
      diagram.replaceChildren(message)
    }
    const draw = async () => {
      const order = { text: this.text, width: view.contentDOM.clientWidth, ...(await diagramTheme()) }
      const drawn = await drawInFrame(order, () => !abandoned.has(container))
      if (!drawn) return
      const picture = await pictureOf(drawn)
      remember(key, picture)
      show(picture)
    }

    const before = known.get(key)
    if (before) {
      show(before)
      return container
    }
    keepRoom(container, this.text)
    void draw()
      .catch(fail)
      .then(() => measureDrawn(view, container, this.text))
    return container
  }

  override destroy(container: HTMLElement) {
    abandoned.add(container)
  }

  /** A click puts the cursor into the block, which then shows its text. A press on the scroll bar only scrolls. */
  override ignoreEvent({ type, target, offsetY }: Event & Partial<MouseEvent>) {
    return (
      type === 'mousedown' && target instanceof HTMLElement && (offsetY ?? 0) > target.clientTop + target.clientHeight
    )
  }
}
