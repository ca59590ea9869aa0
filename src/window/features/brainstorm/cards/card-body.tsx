import { File, ImageOff, Lock, PenTool } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { BrainstormNode } from '#shared/brainstorm/index.ts'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, fileKindStyle, Icon } from '#core/ui/index.ts'
import { showPicture } from '#core/vault/index.ts'
import { appStore, findNote } from '#core/workspace/index.ts'
import { isUnlocked } from '#core/workspace/is-unlocked.ts'
import { isMarkdownNotePath, isPdfPath, pathBaseName, stripLockedSuffix } from '#shared/paths/index.ts'
import { cardPreviewText, nodeVaultPath, toAssetUrl } from '../links/file-cards.ts'
import { useTurn } from './in-turn.ts'
import { BrainstormLinkEmbed } from './link-embed.tsx'
import styles from './cards.module.css'

const BrainstormNoteEditor = lazyComponent(() => import('#editor/cards/note-card-editor.tsx'))

interface CardBodyProps {
  node: BrainstormNode
  title: string
  /** The path of the card's file. */
  path: string | null
  vaultPath: string | null
  address: string | undefined
  hasChildren: boolean
  onOpen(): void
  onTextChange(text: string): void
}

const Preview = ({ children }: { children: string }) => <p className={styles.preview}>{children}</p>

/** The size of text in a card, in pixels. */
const LINE_HEIGHT = 21
const LETTER_WIDTH = 8.4

/** Stands in for text that is too small to read, or not there yet. */
export const GreyLines = ({ letters, width }: { letters: number; width: number }) => (
  <div
    className={styles.lines}
    style={{ maxHeight: Math.ceil((letters * LETTER_WIDTH) / Math.max(width - 28, 1)) * LINE_HEIGHT }}
  />
)

function NoteBody({ path }: { path: string }) {
  const hasTurn = useTurn()
  const isOpen = appStore((state) => isUnlocked(path, state.unlockedProtectedRoots))
  if (!isOpen)
    return (
      <div className={styles.file}>
        <Icon of={Lock} />
        This note is locked.
        <Button onClick={() => sendWindowEvent('yorv:open-protected-item', { path })}>Unlock</Button>
      </div>
    )
  return hasTurn ? <BrainstormNoteEditor.View path={path} /> : <GreyLines letters={120} width={280} />
}

/** A file that boards can't show: it opens in a tab. */
const FileBody = ({ path, onOpen }: { path: string; onOpen(): void }) => (
  <div className={styles.file}>
    <Icon of={isPdfPath(path) ? File : fileKindStyle(path).Icon} />
    <span className="cut">{pathBaseName(path)}</span>
    <Button onClick={onOpen}>Open</Button>
  </div>
)

function ImageBody({ url, title }: { url: string; title: string }) {
  const image = useRef<HTMLImageElement>(null)
  const [failed, setFailed] = useState<string | null>(null)
  useEffect(() => {
    if (image.current) showPicture(image.current, url)
  }, [url])
  if (failed === url)
    return (
      <div className={styles.file}>
        <Icon of={ImageOff} />
        Could not load image
      </div>
    )
  return (
    <img
      ref={image}
      className={styles.picture}
      alt={title}
      draggable={false}
      decoding="async"
      onError={() => setFailed(url)}
    />
  )
}

function VoiceBody({ path }: { path: string | null }) {
  const text = appStore(({ notes }) => (path ? findNote(notes, path)?.content : undefined))
  return <Preview>{cardPreviewText(text) || 'Voice note'}</Preview>
}

export function CardBody(props: CardBodyProps) {
  const { node, title, path, vaultPath, address, hasChildren, onOpen, onTextChange } = props
  switch (node.type) {
    case 'text':
      return (
        <textarea
          className={styles.text}
          aria-label={title || 'Text card'}
          placeholder="Think here"
          dir="auto"
          spellCheck={false}
          value={node.text ?? ''}
          onChange={(event) => onTextChange(event.target.value)}
        />
      )
    case 'note':
      if (!path) return <Preview>{nodeVaultPath(node) ?? 'Note card'}</Preview>
      return isMarkdownNotePath(stripLockedSuffix(path)) ? (
        <NoteBody path={path} />
      ) : (
        <FileBody path={path} onOpen={onOpen} />
      )
    case 'image': {
      const url = path && toAssetUrl(path, vaultPath)
      return url ? <ImageBody url={url} title={title} /> : <Preview>{nodeVaultPath(node) ?? 'Image card'}</Preview>
    }
    case 'voice':
      return <VoiceBody path={path} />
    case 'excalidraw':
      return (
        <div className={styles.file}>
          <Icon of={PenTool} />
          Excalidraw drawing
        </div>
      )
    case 'link':
      if (!address) return <Preview>{node.text || 'Link card'}</Preview>
      return <BrainstormLinkEmbed url={address} title={title} onOpen={onOpen} />
    case 'group':
      return (
        <p className="hint">
          {hasChildren ? 'Drag this frame to move everything inside.' : 'Drop related cards into this frame.'}
        </p>
      )
  }
}
