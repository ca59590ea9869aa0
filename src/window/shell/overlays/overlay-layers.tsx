import { type ComponentType } from 'react'
import { closeOverlay, openOverlays, overlays, type OverlayId } from '#core/registry/overlays.ts'
import { useBackHandler } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { ErrorBoundary } from '../parts/error-boundary.tsx'

/**
 * Closes the overlay on the back button. It is rendered before the overlay, so that whatever opens inside closes first.
 */
function CloseOnBack({ onClose }: { onClose(): void }) {
  useBackHandler(true, onClose)
  return null
}

type AnyOverlay = (typeof overlays.entries)[number]

function OverlayLayer({ overlay }: { overlay: AnyOverlay }) {
  const given = openOverlays((state): object | undefined => state[overlay.id as OverlayId])
  const isOpen = given !== undefined
  if (!isOpen && !overlay.isAlwaysOpen) return null
  const close = () => closeOverlay(overlay.id)
  // The types of `openOverlay` ensure that the properties fit the overlay.
  const View = overlay.View as ComponentType<{ onClose(): void }>
  const giveUp = () => {
    if (!isOpen) return
    close()
    uiController.showToast('This could not be shown. Your notes are safe.', 'error')
  }
  return (
    // An overlay that fails must not remove the workspace.
    <ErrorBoundary fallback={null} onError={giveUp}>
      {isOpen && <CloseOnBack onClose={close} />}
      <View {...given} onClose={close} />
    </ErrorBoundary>
  )
}

/** Renders the open overlays, either those over the workspace or those inside it. */
export const OverlayLayers = ({ inWorkspace = false }: { inWorkspace?: boolean }) =>
  overlays.entries
    .filter((overlay) => Boolean(overlay.isInWorkspace) === inWorkspace)
    .map((overlay) => <OverlayLayer key={overlay.id} overlay={overlay} />)
