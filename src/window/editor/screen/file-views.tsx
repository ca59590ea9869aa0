import { ImageOff, Minus, Plus } from 'lucide-react'
import { useState } from 'react'
import { drawnAddress, vaultAssetUrl } from '#shared/asset-address.ts'
import { isAtOrBelow } from '#core/note-files/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { EmptyState, IconButton } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'

const STEP = 1.25

/** A name may hold every sign that means something in an address. */
function useAddress(path: string): string | null {
  const vaultPath = appStore((state) => state.vaultPath)
  if (!vaultPath) return null
  const relative = isAtOrBelow(path, vaultPath) ? path.slice(vaultPath.length) : path
  return drawnAddress(
    vaultAssetUrl(
      relative
        .replace(/^[/\\]+/, '')
        .split('/')
        .map(encodeURIComponent)
        .join('/'),
    ),
  )
}

export function ImageFileView({ filePath }: { filePath: string }) {
  const address = useAddress(filePath)
  const [zoom, setZoom] = useState(1)
  const [failed, setFailed] = useState<string | null>(null)
  if (!address) return <div className="note-surface" />
  if (failed === address) {
    return (
      <div className="middle">
        <EmptyState icon={ImageOff} title="Failed to load image">
          Could not load image
        </EmptyState>
      </div>
    )
  }
  return (
    <div className="note-surface file-view">
      <div className="zoom-bar">
        <IconButton icon={Minus} label="Zoom out" onClick={() => setZoom(Math.max(0.1, zoom / STEP))} />
        <button type="button" className="button plain number" aria-label="Reset zoom" onClick={() => setZoom(1)}>
          {Math.round(zoom * 100)}%
        </button>
        <IconButton icon={Plus} label="Zoom in" onClick={() => setZoom(Math.min(5, zoom * STEP))} />
      </div>
      <div className="file-image">
        <img
          src={address}
          alt={pathBaseName(filePath) || 'Image'}
          style={{ scale: zoom }}
          onError={() => setFailed(address)}
        />
      </div>
    </div>
  )
}

export function PdfFileView({ filePath }: { filePath: string }) {
  const address = useAddress(filePath)
  return (
    <div className="note-surface file-view">
      {address && <iframe src={address} title={pathBaseName(filePath) || 'PDF'} />}
    </div>
  )
}
