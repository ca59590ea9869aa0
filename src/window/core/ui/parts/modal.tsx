import {
  useEffect,
  useEffectEvent,
  type CSSProperties,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
} from 'react'
import { isNativeMobile } from '../../platform/platform.ts'
import { featureService } from '../../registry/feature-services.ts'
import { ModalLayer } from './modal-layer.tsx'

declare module '../../registry/feature-services.ts' {
  interface FeatureServices {
    shortcuts: { actionFor(event: KeyboardEvent): (() => unknown) | undefined }
  }
}

/** `priority` is above all other modals, for questions that must be answered first. */
export const MODAL_LAYERS = { modal: 60, priority: 100 } as const

export interface ModalProps {
  onClose(): void
  /** What Escape does instead, for a card of several steps. */
  onEscape?(): void
  blockOutsideClick?: boolean
  blockEscape?: boolean
  /**
   * The window's shortcuts close it, as a click outside does, and then do what they always do. For a card that loses no
   * words by this. In others, the shortcuts don't work.
   */
  givesWay?: boolean
  priority?: keyof typeof MODAL_LAYERS
  /** The accessible name. */
  label?: string
  className?: string
  style?: CSSProperties
  /** Replaces the dark, blurred backdrop. */
  backdropClassName?: string
  noBackdrop?: boolean
  /** On phones, other modals become a page of their own. */
  staysCardOnPhones?: boolean
  children: ReactNode
}

/** For keys of a card that gives way to the window's shortcuts. */
export function giveWay(event: ReactKeyboardEvent, close: () => void): void {
  if (event.defaultPrevented || event.nativeEvent.isComposing) return
  const act = featureService('shortcuts')?.actionFor(event.nativeEvent)
  if (!act) return
  event.preventDefault()
  // The first press has reopened what it closed, or opened something else.
  if (event.repeat) return
  close()
  act()
}

/** A card above the whole window. Escape and a click outside close it, unless they are blocked. */
export function Modal(props: ModalProps) {
  const { onClose, blockOutsideClick, blockEscape, priority = 'modal', label, className = '', style, children } = props
  const escape = useEffectEvent(props.onEscape ?? onClose)
  useEffect(() => {
    if (blockEscape) return
    const press = (event: KeyboardEvent) => event.key === 'Escape' && !event.isComposing && escape()
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [blockEscape])
  const ground = props.noBackdrop ? 'clear' : (props.backdropClassName ?? '')
  const isPage = isNativeMobile() && !props.staysCardOnPhones
  return (
    <ModalLayer
      className={`veil ${priority === 'priority' ? 'priority' : ''} ${isPage ? 'sheet' : ground}`}
      onPress={(onLayer) => onLayer && !blockOutsideClick && onClose()}
      onKeyDown={(event) => {
        // Every open modal needs to get Escape.
        if (event.key === 'Escape') return
        event.stopPropagation()
        if (props.givesWay) giveWay(event, onClose)
      }}
    >
      <div
        className={`modal-card ${className}`}
        role="dialog"
        aria-modal
        aria-label={label}
        tabIndex={-1}
        style={style}
      >
        {children}
      </div>
    </ModalLayer>
  )
}
