import { create } from 'zustand'
import { createSlot, type Rendered } from './slot.ts'

/**
 * What each overlay is told when it opens. A feature adds its own in its folder:
 * `declare module '#core/registry/overlays.ts' { interface Overlays { diary: { day: string } } }`
 */
export interface Overlays {}

export type OverlayId = keyof Overlays

type OverlayProps<Id extends OverlayId> = Overlays[Id] & { onClose(): void }

type Overlay<Id extends OverlayId> = Rendered<OverlayProps<Id>> & {
  id: Id
  /** Floats inside the workspace instead of over it; the note has the focus back afterwards. */
  isInWorkspace?: boolean
  /** Rendered all the time: it shows itself when it has something to show. */
  isAlwaysOpen?: boolean
}

/** Whatever opens over the workspace, lowest first. */
export const overlays = createSlot<{ [Id in OverlayId]: Overlay<Id> }[OverlayId]>([
  'voice-recorder',
  'scratchpad',
  'voice-transcriptions',
  'link-hints',
  'search',
  'quick-capture',
  'task-capture',
  'whats-new',
  'announcements',
  'drawing',
  'presentation',
  'feedback',
  'mood-picker',
  'settings',
  'templates',
  'template-prompts',
  'insert-template',
  'command-palette',
  'protected-items',
])

export const hasOverlay = (id: string): boolean => overlays.find(id) !== undefined

/** Lost on reload, as an open menu is. */
export const openOverlays = create<Partial<Overlays>>(() => ({}))

/** Optional when the overlay needs nothing. */
type Given<Id extends OverlayId> = object extends Overlays[Id] ? [given?: Overlays[Id]] : [given: Overlays[Id]]

/** Does nothing when the overlay's feature isn't part of the program. */
export function openOverlay<Id extends OverlayId>(id: Id, ...[given]: Given<Id>): void {
  if (hasOverlay(id)) openOverlays.setState({ [id]: given ?? {} })
}

export const closeOverlay = (id: OverlayId): void => openOverlays.setState({ [id]: undefined })

export function toggleOverlay<Id extends OverlayId>(id: Id, ...given: Given<Id>): void {
  if (openOverlays.getState()[id]) closeOverlay(id)
  else openOverlay(id, ...given)
}
