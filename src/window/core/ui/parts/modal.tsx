import {
  useEffect,
  useEffectEvent,
  useRef,
  type CSSProperties,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
} from 'react'
import { isNativeMobile } from '../../platform/platform.ts'
import { featureService } from '../../registry/feature-services.ts'
import { isBelowCapture } from './capture-card.tsx'
import { ModalLayer } from './modal-layer.tsx'

declare module '../../registry/feature-services.ts' {
  interface FeatureServices {
    /** The action calls `leave` first if it leads away from the open dialogs. */
    shortcuts: { actionFor(event: KeyboardEvent): ((leave: () => void) => unknown) | undefined }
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
   * The window's shortcuts close it, as a click outside does, and then do what they always do. It stays below a capture,
   * which leads back to it. For a card that loses no words by this. In others, the shortcuts don't work.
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

/** Close the open cards that give way, the lowest first. */
const closers: (() => void)[] = []

/** Returns what a card does with a key that nothing inside has taken. */
export function useGivesWay(givesWay = false, onClose: () => void): (event: ReactKeyboardEvent) => void {
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (!givesWay) return
    const closer = () => close()
    closers.push(closer)
    return () => void closers.splice(closers.indexOf(closer), 1)
  }, [givesWay])
  return (event) => {
    if (!givesWay || event.defaultPrevented || event.nativeEvent.isComposing) return
    const act = featureService('shortcuts')?.actionFor(event.nativeEvent)
    if (!act) return
    event.preventDefault()
    act(() => closers.toReversed().forEach((closer) => closer()))
  }
}

/** A card above the whole window. Escape and a click outside close it, unless they are blocked. */
export function Modal(props: ModalProps) {
  const { onClose, blockOutsideClick, blockEscape, priority = 'modal', label, className = '', style, children } = props
  const escape = useEffectEvent(props.onEscape ?? onClose)
  const giveWay = useGivesWay(props.givesWay, onClose)
  const card = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (blockEscape) return
    const press = (event: KeyboardEvent) =>
      event.key === 'Escape' && !event.isComposing && !isBelowCapture(card.current!) && escape()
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
        giveWay(event)
      }}
    >
      <div
        ref={card}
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
