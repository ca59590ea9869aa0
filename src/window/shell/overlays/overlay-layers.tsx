import { type ComponentType } from 'react'
import { closeOverlay, openOverlays, overlays, type OverlayId } from '#core/registry/overlays.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { useTextAfter } from '#core/notes/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { ErrorBoundary } from '../parts/error-boundary.tsx'

/** Before the overlay itself, so that whatever opens inside it closes first. */
function CloseOnBack({ onClose }: { onClose(): void }) {
  useBackHandler(true, onClose)
  return null
}

type AnyOverlay = (typeof overlays.entries)[number]

function OverlayLayer({ overlay }: { overlay: AnyOverlay }) {
  const given = openOverlays((state): object | undefined => state[overlay.id as OverlayId])
  const isOpen = given !== undefined
  useTextAfter(isOpen && overlay.isInWorkspace === true)
  if (!isOpen && !overlay.isAlwaysOpen) return null
  const close = () => closeOverlay(overlay.id)
  // Each has properties of its own, which `openOverlay` has checked.
  const View = overlay.View as ComponentType<{ onClose(): void }>
  const giveUp = () => {
    if (!isOpen) return
    close()
    uiController.showToast('This could not be shown. Your notes are safe.', 'error')
  }
  return (
    // One that fails must not take the workspace with it.
    <ErrorBoundary fallback={null} onError={giveUp}>
      {isOpen && <CloseOnBack onClose={close} />}
      <View {...given} onClose={close} />
    </ErrorBoundary>
  )
}

/** What has opened over the workspace, or floats inside it. */
export const OverlayLayers = ({ inWorkspace = false }: { inWorkspace?: boolean }) =>
  overlays.entries
    .filter((overlay) => Boolean(overlay.isInWorkspace) === inWorkspace)
    .map((overlay) => <OverlayLayer key={overlay.id} overlay={overlay} />)
