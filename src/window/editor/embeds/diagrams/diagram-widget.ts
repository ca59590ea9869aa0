import type { EditorView } from '@codemirror/view'
import { errorText } from '#shared/result.ts'
import { element } from '../../extensions/element.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { heightOf, keepRoom, measureDrawn } from '../../extensions/drawn-heights.ts'

/** Counts the drawn diagrams, since each needs an id of its own in the window. */
let drawn = 0

interface KnownDiagram {
  id: string
  svg: string
}

/** Keeps drawn diagrams, so that a diagram reappears at once when the cursor leaves its text. */
const known = new Map<string, KnownDiagram>()
const MOST_KNOWN = 50

function remember(key: string, diagram: KnownDiagram) {
  const [first] = known.keys()
  if (known.size >= MOST_KNOWN) known.delete(first!)
  known.set(key, diagram)
}

/** Returns the line of an error that says what is wrong. */
const errorDetail = (error: unknown): string =>
  errorText(error)
    .replace(/^[^]*?Parse error on line \d+:\s*/, 'Parse error: ')
    .split('\n', 1)[0]!
    .trim() || 'Invalid diagram syntax'

export class DiagramWidget extends PlainWidget {
  readonly text: string
  readonly isLight: boolean

  constructor(text: string, isLight: boolean) {
    super()
    this.text = text
    this.isLight = isLight
  }

  override get estimatedHeight() {
    const known = heightOf(this.text)
    return known < 0 ? 100 : known
  }

  override toDOM(view: EditorView) {
    const id = `mermaid-diagram-${++drawn}`
    const key = `${this.isLight}\n${this.text}`
    const container = element('span', 'cm-mermaid-container')
    const diagram = element('span', 'cm-mermaid-diagram cm-mermaid-loading', 'Rendering diagram…')
    container.append(diagram)
    // A link in the diagram would replace the whole application.
    container.addEventListener('click', (event) => event.preventDefault())

    const show = ({ svg, id: oldId }: KnownDiagram) => {
      diagram.innerHTML = svg.replaceAll(oldId, id)
      diagram.classList.replace('cm-mermaid-loading', 'cm-mermaid-rendered')
    }
    const fail = (error: unknown) => {
      diagram.classList.replace('cm-mermaid-loading', 'cm-mermaid-error')
      const message = element('span', 'cm-mermaid-error-message')
      message.append(
        element('span', 'cm-mermaid-error-label', 'Mermaid Syntax Error'),
        element('span', 'cm-mermaid-error-detail', errorDetail(error)),
      )
      diagram.replaceChildren(message)
    }

    const before = known.get(key)
    if (before) {
      show(before)
      return container
    }
    keepRoom(container, this.text)
    void import('./render-diagram.ts')
      .then(({ renderDiagram }) => renderDiagram(id, this.text, this.isLight, view.contentDOM.clientWidth))
      .then((svg) => {
        remember(key, { id, svg })
        show({ id, svg })
      })
      .catch(fail)
      .then(() => measureDrawn(view, container, this.text))
    return container
  }

  /** A click puts the cursor into the block, which then shows its text. */
  override ignoreEvent() {
    return false
  }
}
