import { useEffect, useEffectEvent } from 'react'
import { createPortal } from 'react-dom'
import { hapticLight } from '../../platform/platform.ts'
import { Icon, type IconShape } from './icon.tsx'
import { VirtualList } from './virtual-list.tsx'
import './bottom-sheet.css'

export interface SheetAction {
  id: string
  label: string
  icon?: IconShape
  destructive?: boolean
  onPress(): void
}

export interface BottomSheetProps {
  open: boolean
  onClose(): void
  title?: string
  actions: readonly SheetAction[]
}

/** The menu of narrow windows and of the phone. */
export function BottomSheet({ open, onClose, title, actions }: BottomSheetProps) {
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (!open) return
    const press = (event: KeyboardEvent) => event.key === 'Escape' && close()
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [open])
  if (!open) return null
  const leave = () => {
    void hapticLight()
    onClose()
  }
  return createPortal(
    <div className="sheet-veil" data-floating onClick={(event) => event.target === event.currentTarget && leave()}>
      <div className="bottom-sheet" role="dialog" aria-modal aria-label={title}>
        <i className="grab" />
        {title && <h2 className="cut">{title}</h2>}
        <VirtualList items={actions} keyOf={({ id }) => id} rowHeight="44px">
          {({ label, icon, destructive, onPress }) => (
            <button
              type="button"
              className={`row ${destructive ? 'destructive' : ''}`}
              onClick={() => {
                onPress()
                onClose()
              }}
            >
              {icon && <Icon of={icon} />}
              {label}
            </button>
          )}
        </VirtualList>
      </div>
    </div>,
    document.body,
  )
}
