import type { EditorView } from '@codemirror/view'
import { getVoicePort, isNativeMobile } from '#core/platform/index.ts'
import { getRuntimeVaultDir } from '#core/runtime/index.ts'
import { drawnAddress } from '#shared/asset-address.ts'
import { getMimeType } from '#shared/paths/index.ts'
import { element } from '../../extensions/element.ts'

/** A recording is often named in a note before its file is written. */
const RETRY_DELAYS_MS = [250, 500, 1000, 1500, 2500, 4000]

/** Phones can't play the vault's files by their address; each is read once. */
const phoneSources = new Map<string, string>()

async function phoneSource(target: string): Promise<string> {
  const path = `${getRuntimeVaultDir()}/${target}`
  const known = phoneSources.get(path)
  if (known) return known
  const read = await getVoicePort().readAudioBytes(path)
  if (!read.success || !read.bytes?.length) throw new Error(read.error ?? 'There is no recording')
  const type = getMimeType(target)
  const blob = new Blob([read.bytes as Uint8Array<ArrayBuffer>], {
    type: type.startsWith('audio/') ? type : 'audio/webm',
  })
  const source = URL.createObjectURL(blob)
  phoneSources.set(path, source)
  return source
}

/** Recordings don't say how long they are: the player has to look for their end. */
function findDuration(player: HTMLMediaElement, found: () => void) {
  player.addEventListener(
    'seeked',
    () => {
      player.currentTime = 0
      found()
    },
    { once: true },
  )
  try {
    player.currentTime = Number.MAX_SAFE_INTEGER
  } catch (error) {
    console.warn('[attachmentPreview] audio engine rejected duration-prime seek', error)
  }
}

export function audioPlayer(
  file: string,
  address: Promise<string>,
  label: string,
  view: EditorView,
  notFound: () => void,
): HTMLElement {
  const player = element('audio', 'cm-attachment-audio-element')
  player.controls = true
  player.preload = 'metadata'
  player.ariaLabel = label
  let tries = 0

  function failed() {
    const delay = RETRY_DELAYS_MS[tries++]
    if (delay === undefined) return notFound()
    setTimeout(() => player.isConnected && load(), delay)
  }
  function load() {
    const source = isNativeMobile() ? phoneSource(file) : address.then(drawnAddress)
    source.then(
      (found) => {
        player.src = found
        player.load()
      },
      (error) => {
        console.warn('[Voice] Could not read a recording:', error)
        failed()
      },
    )
  }

  player.addEventListener('error', failed)
  player.addEventListener('loadedmetadata', () => {
    const measure = () => view.requestMeasure()
    if (!isNativeMobile() && /\.webm$/i.test(file)) showPictureOf(player, address, label, view)
    if (Number.isFinite(player.duration)) measure()
    else findDuration(player, measure)
  })
  load()
  return player
}

/** Only a player for films can tell whether there is a picture. */
function showPictureOf(player: HTMLElement, address: Promise<string>, label: string, view: EditorView) {
  const film = videoPlayer(address, label, view, () => {})
  film.addEventListener('loadedmetadata', () => film.videoWidth && player.replaceWith(film), { once: true })
}

export function videoPlayer(
  address: Promise<string>,
  label: string,
  view: EditorView,
  notFound: () => void,
): HTMLVideoElement {
  const player = element('video', 'cm-attachment-video-element')
  player.controls = true
  player.playsInline = true
  player.preload = 'metadata'
  player.ariaLabel = label
  player.addEventListener('error', notFound)
  player.addEventListener('loadedmetadata', () => view.requestMeasure())
  address.then((found) => (player.src = drawnAddress(found)), notFound)
  return player
}
