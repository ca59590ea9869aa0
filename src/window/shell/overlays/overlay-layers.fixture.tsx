import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { OverlayLayers } from './overlay-layers.tsx'
import { ToastHost } from './toast-host.tsx'

function Broken(): never {
  throw new Error('A screen with a fault')
}

overlays.add({ id: 'announcements', isAlwaysOpen: true, View: Broken })
overlays.add({ id: 'feedback', View: Broken })

export default function Layers() {
  return (
    <>
      <ToastHost />
      <button onClick={() => openOverlay('feedback')}>Open</button>
      <OverlayLayers />
    </>
  )
}
