import type { EditorView } from '@codemirror/view'
import { notesController } from '#core/notes/index.ts'
import { getShellPort } from '#core/platform/index.ts'
import { getRuntimeVaultDir } from '#core/runtime/index.ts'
import { showPicture } from '#core/vault/show-picture.ts'
import { isUnlocked } from '#core/workspace/is-unlocked.ts'
import { uiController } from '#core/workspace/ui-controller.ts'
import { vaultTree } from '#core/workspace/vault-tree.ts'
import { parseImageSizeAlt } from '#editor/dialect/index.ts'
import { drawnAddress, vaultAssetUrl, vaultFileUrl } from '#shared/asset-address.ts'
import { isBoardPath, isLockedFilePath, stripLockedSuffix } from '#shared/paths/index.ts'
import { heightOf, keepRoom, measureDrawn } from '../../extensions/drawn-heights.ts'
import { element } from '../../extensions/element.ts'
import { isModClick } from '../../extensions/links-and-menus/pointer.ts'
import { PlainWidget } from '../../extensions/live-preview/index.ts'
import { actionButton } from '../action-button.ts'
import { icon } from '../icons.ts'
import { embedKindOf, getFileExtension, type EmbedKind } from './attachment-kind.ts'
import { audioPlayer, videoPlayer } from './players.ts'
import { findUnlisted } from './unlisted-files.ts'
import { onFileRemoved } from './removed-files.ts'

const looks: Record<EmbedKind, { className: string; height: number; missing: string }> = {
  image: { className: 'cm-attachment-image', height: 200, missing: 'File not found: ' },
  audio: { className: 'cm-attachment-audio', height: 64, missing: 'Audio not found: ' },
  video: { className: 'cm-attachment-video', height: 300, missing: 'Video not found: ' },
  pdf: { className: 'cm-attachment-pdf-embed', height: 420, missing: '' },
  other: { className: 'cm-attachment-inline', height: 24, missing: '' },
}

const sizeOnly = /^[1-9]\d*(?:x[1-9]\d*)?$/

const isListed = (file: string) => vaultTree.getState().index?.find(`${getRuntimeVaultDir()}/${file}`) !== undefined

/** Shows a file of the vault: a picture, a player, a PDF or a button. */
export class AttachmentWidget extends PlainWidget {
  readonly target: string
  readonly alias: string | null
  /** The file's path from the vault's folder. The embed itself may name only the file. */
  readonly file: string
  readonly isLocked: boolean
  readonly notePath: string | null

  constructor(target: string, alias: string | null, file: string, notePath: string | null) {
    super()
    this.notePath = notePath
    this.target = target
    this.alias = alias
    this.file = file
    this.isLocked = !isUnlocked(`${getRuntimeVaultDir()}/${file}`)
  }

  get #room() {
    return `attachment\n${this.file}\n${this.alias ?? ''}`
  }

  override get estimatedHeight() {
    const known = heightOf(this.#room)
    return known < 0 ? looks[embedKindOf(this.target)].height : known
  }

  override toDOM(view: EditorView) {
    const { target, file } = this
    const label = this.alias ?? target
    const kind = embedKindOf(target)
    const { className, missing } = looks[kind]
    const container = element('span', `cm-attachment-container ${className}`)
    const tell = (message: string) => {
      container.classList.add('cm-attachment-not-found')
      container.textContent = message
      view.requestMeasure()
    }
    const notFound = () => tell(missing + target)
    onFileRemoved(container, `${getRuntimeVaultDir()}/${file}`, notFound)
    if (this.isLocked) tell(`Protected and locked: ${target}`)
    else if (kind === 'image') container.append(this.#picture(view, notFound))
    else if (kind === 'audio') container.append(audioPlayer(file, this.#address(), label, view, notFound))
    else if (kind === 'video') container.append(videoPlayer(this.#address(), label, view, notFound))
    else if (kind === 'pdf') container.append(...this.#document(view, label))
    else {
      const chip = actionButton('cm-attachment-chip', label, (event) => void this.#open(event))
      chip.prepend(icon('paperclip'))
      // Shows the real file type, since a note from another person may call a program "Invoice.pdf".
      const ending = `.${getFileExtension(target)}`
      if (!label.toLowerCase().endsWith(ending)) chip.append(element('span', 'cm-attachment-ending', ending))
      container.append(chip)
    }
    return container
  }

  /** The vault's list has pictures and documents, but neither sounds nor films, nor what other programs open. */
  async #address(): Promise<string> {
    const { target, file, notePath } = this
    const unlisted = isListed(file) ? null : await findUnlisted(target, notePath)
    return unlisted === null ? vaultAssetUrl(file) : vaultFileUrl(unlisted)
  }

  async #open(event: MouseEvent) {
    const { file } = this
    // No other program can show boards.
    if (isBoardPath(stripLockedSuffix(file)) && isListed(file))
      return notesController.open(`${getRuntimeVaultDir()}/${file}`, 'read', isModClick(event), 'wikilink')
    if (isLockedFilePath(file))
      return uiController.showToast('This file is protected, so other programs can’t open it', 'error')
    const opened = await getShellPort().openExternal?.(await this.#address())
    if (opened === false) uiController.showToast(`Could not open "${file}"`, 'error')
  }

  #picture(view: EditorView, notFound: () => void) {
    const { target, alias } = this
    const { alt, width, height } = parseImageSizeAlt(
      alias && sizeOnly.test(alias) ? `${target}|${alias}` : (alias ?? target),
    )
    const image = element('img', 'cm-attachment-image-element')
    image.loading = 'lazy'
    image.alt = alt
    if (width) image.width = width
    if (height) {
      image.height = height
      image.style.height = `${height}px`
    }
    keepRoom(image, this.#room)
    image.onload = () => measureDrawn(view, image, this.#room)
    image.onerror = notFound
    showPicture(image, vaultAssetUrl(this.file))
    return image
  }

  #document(view: EditorView, label: string) {
    const frame = element('iframe', 'cm-attachment-pdf-iframe')
    frame.title = label
    frame.loading = 'lazy'
    frame.onload = () => view.requestMeasure()
    // Hides the viewer's list of pages, which would take half of the width.
    frame.src = `${drawnAddress(vaultAssetUrl(this.file))}#navpanes=0`
    return [frame, actionButton('cm-attachment-pdf-label', label, (event) => void this.#open(event))]
  }

  /** A click opens the embed for editing, except on players and buttons. */
  override ignoreEvent({ target }: Event) {
    return target instanceof Element && target.closest('audio, video, button') !== null
  }
}
