import { useEffect, useEffectEvent, type CSSProperties, type ReactNode } from 'react'
import { isNativeMobile } from '../../platform/platform.ts'
import { ModalLayer } from './modal-layer.tsx'

/** Messages share the lower layer; the upper one is for what must be answered first. */
export const MODAL_LAYERS = { modal: 60, priority: 100 } as const

export interface ModalProps {
  onClose(): void
  blockOutsideClick?: boolean
  blockEscape?: boolean
  priority?: keyof typeof MODAL_LAYERS
  /** Read aloud when the focus enters. */
  label?: string
  className?: string
  style?: CSSProperties
  /** Takes the place of the dark, blurred ground. */
  backdropClassName?: string
  noBackdrop?: boolean
  children: ReactNode
}

/** A card over the whole window. Escape and a press beside it close it, unless they are blocked. */
export function Modal(props: ModalProps) {
  const { onClose, blockOutsideClick, blockEscape, priority = 'modal', label, className = '', style, children } = props
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (blockEscape) return
    const press = (event: KeyboardEvent) => event.key === 'Escape' && !event.isComposing && close()
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [blockEscape])
  const ground = props.noBackdrop ? 'clear' : (props.backdropClassName ?? '')
  return (
    <ModalLayer
      className={`veil ${priority === 'priority' ? 'priority' : ''} ${isNativeMobile() ? 'sheet' : ground}`}
      onPress={(onLayer) => onLayer && !blockOutsideClick && onClose()}
      onKeyDown={(event) => {
        // The keys of the window underneath mean nothing here, but Escape is for every open modal.
        if (event.key !== 'Escape') event.stopPropagation()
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
