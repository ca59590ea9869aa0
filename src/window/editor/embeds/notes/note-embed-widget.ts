import type { EditorView } from '@codemirror/view'
import { createNewestOnly } from '#core/lib/index.ts'
import { appStore, isUnlocked } from '#core/workspace/index.ts'
import { isBoardPath, isDrawingPath, stripLockedSuffix } from '#shared/paths/index.ts'
import { element } from '../../extensions/element.ts'
import type { LinkPlace } from '../../extensions/links-and-menus/link-resolver.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { onNoteChanged } from '#core/open-files/index.ts'
import { heightOf, keepRoom, measureDrawn } from '../../extensions/drawn-heights.ts'
import { titleButton } from './embedded-names.ts'
import { sectionOfNote } from './note-section.ts'
import { readNoteCached } from './note-texts.ts'
import { showText, type ShownText } from './shown-text.ts'

const cleanups = new WeakMap<HTMLElement, () => void>()

function refusal(path: string): string | null {
  if (!isUnlocked(path)) return 'This embedded note is locked'
  const file = stripLockedSuffix(path)
  return isBoardPath(file) || isDrawingPath(file) ? 'This file cannot be shown as a note embed' : null
}

/** Shows another note, or a part of one, below its name. */
export class NoteEmbedWidget extends PlainWidget {
  readonly title: string
  /** Null for a missing note, and undefined until the list of notes is there. */
  readonly path: string | null | undefined
  readonly anchor: string

  constructor(title: string, place: LinkPlace | null | undefined) {
    super()
    this.title = title
    this.path = place && place.path
    this.anchor = place?.anchor ?? ''
  }

  get #key() {
    return `${this.path}#${this.anchor}`
  }

  override get estimatedHeight() {
    return heightOf(this.#key)
  }

  override toDOM(view: EditorView) {
    const { path, anchor, title } = this
    const container = element('div', 'cm-note-embed')
    const body = element('div', 'cm-note-embed-body scroll-shown')
    container.append(titleButton(title, path ? { path, anchor } : null, view), body)
    for (const type of ['mousedown', 'contextmenu'])
      container.addEventListener(type, (event) => event.stopPropagation())
    if (path) this.#fill(container, body, path, view)
    else body.textContent = path === null ? 'Embedded note not found' : 'Loading embedded note…'
    return container
  }

  #fill(container: HTMLElement, body: HTMLElement, path: string, view: EditorView) {
    const startRead = createNewestOnly()
    let text: ShownText | null = null
    function tell(message: string) {
      text?.destroy()
      text = null
      body.textContent = message
    }
    const show = async () => {
      const isCurrent = startRead()
      const refused = refusal(path)
      if (refused) {
        tell(refused)
        return measureDrawn(view, container, this.#key)
      }
      const note = await readNoteCached(path).catch(() => null)
      if (!isCurrent()) return
      const section = note && sectionOfNote(note, this.anchor)
      if (!note) tell('Unable to read embedded note')
      else if (section === null) tell('Embedded heading or block not found')
      else if (!section.trim()) tell('This embedded note is empty')
      else if (text) text.replace(section)
      else {
        body.textContent = ''
        text = showText(body, { path, text: section, label: this.title }, view)
      }
      measureDrawn(view, container, this.#key)
    }

    keepRoom(container, this.#key)
    tell('Loading embedded note…')
    void show()
    const removers = [
      onNoteChanged((changed) => changed.path === path && void show()),
      appStore.subscribe(
        ({ unlockedProtectedRoots }, before) =>
          isUnlocked(path, unlockedProtectedRoots) !== isUnlocked(path, before.unlockedProtectedRoots) && void show(),
      ),
    ]
    cleanups.set(container, () => {
      startRead()
      removers.forEach((remove) => remove())
      text?.destroy()
    })
  }

  override destroy(container: HTMLElement) {
    cleanups.get(container)?.()
  }

  override ignoreEvent() {
    return true
  }
}
