import { WidgetType, type EditorView } from '@codemirror/view'
import { copyToClipboard } from '#core/platform/clipboard.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { element } from '../element.ts'
import { isForControl } from '../live-preview/index.ts'
import type { CodeFenceInfo } from './fence-info.ts'

const messageTime = 2400
const copyIcon =
  '<svg class="cm-code-copy-icon" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" aria-hidden="true">' +
  '<rect x="9" y="9" width="12" height="12" rx="2.5"/><path d="M5 15a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2"/></svg>'

/** Stands for an opening fence: what the code is, and a button that copies it. */
export class CodeBlockHeaderWidget extends WidgetType {
  readonly info: CodeFenceInfo
  readonly code: string
  readonly editing: boolean

  constructor(info: CodeFenceInfo, code: string, editing: boolean) {
    super()
    this.info = info
    this.code = code
    this.editing = editing
  }

  override get estimatedHeight() {
    return 36
  }

  #hasSameLook(other: CodeBlockHeaderWidget) {
    const { info, editing } = this
    return (
      other.editing === editing &&
      other.info.language === info.language &&
      other.info.title === info.title &&
      other.info.lineNumbers === info.lineNumbers &&
      other.info.startLine === info.startLine
    )
  }

  override eq(other: CodeBlockHeaderWidget) {
    return this.#hasSameLook(other) && other.code === this.code
  }

  /** While code is typed, its header stays; only what the button copies changes. */
  override updateDOM(header: HTMLElement, _view: EditorView, from: this) {
    if (!this.#hasSameLook(from)) return false
    copied.set(header, this.code)
    return true
  }

  override toDOM() {
    const { language, title } = this.info
    const header = element('span', 'cm-code-block-header')
    if (this.editing) header.classList.add('cm-code-block-header-editing')
    copied.set(header, this.code)

    const identity = element('span', 'cm-code-block-identity')
    if (title) identity.append(element('span', 'cm-code-block-title', title))
    identity.append(element('span', 'cm-code-fence-label', language || 'Code'))
    header.append(identity, this.#copyButton(header, language))
    return header
  }

  #copyButton(header: HTMLElement, language: string) {
    const button = document.createElement('button')
    const label = document.createElement('span')
    const calm = () => {
      button.className = 'cm-code-block-copy'
      button.ariaLabel = `Copy ${language || 'code'} block`
      label.textContent = 'Copy'
    }
    calm()
    button.type = 'button'
    button.title = 'Copy code to clipboard'
    button.setAttribute('aria-live', 'polite')
    button.innerHTML = copyIcon
    button.append(label)
    // The editor keeps its selection.
    button.addEventListener('mousedown', (event) => {
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
    })
    const copy = async () => {
      if (button.disabled) return
      button.disabled = true
      const isCopied = await copyToClipboard(copied.get(header) ?? '')
      button.disabled = false
      button.classList.add(isCopied ? 'cm-code-block-copy-success' : 'cm-code-block-copy-error')
      label.textContent = isCopied ? 'Copied' : 'Failed'
      if (isCopied) {
        button.ariaLabel = `${language || 'Code'} block copied`
        trackEvent('editor_code_block_copied', { language: language.toLowerCase() || 'plain' })
      } else button.ariaLabel = `Could not copy ${language || 'code'} block`
      setTimeout(calm, messageTime)
    }
    button.addEventListener('click', (event) => {
      event.preventDefault()
      event.stopPropagation()
      void copy()
    })
    return button
  }

  override ignoreEvent(event: Event) {
    return isForControl(event)
  }
}

const copied = new WeakMap<HTMLElement, string>()
