import {
  Bookmark,
  ChevronDown,
  Folder,
  FolderOpen,
  MessageSquare,
  Search,
  Settings,
  type LucideIcon,
} from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { hapticLight } from '#core/platform/index.ts'
import { hasOverlay } from '#core/registry/overlays.ts'
import { sidebarPanels } from '#core/registry/views.ts'
import { appStore } from '#core/workspace/index.ts'
import { Button, Icon } from '#core/ui/index.ts'
import type { SidebarSection } from '../shell-store.ts'
import { LifecycleBucketSwitcher } from './lifecycle-bucket-switcher.tsx'
import { vaultName } from './vault-switcher.tsx'

const SECTIONS: readonly { id: SidebarSection; label: string; icon: LucideIcon }[] = [
  { id: 'files', label: 'Files', icon: Folder },
  { id: 'search', label: 'Search', icon: Search },
  { id: 'bookmarks', label: 'Bookmarks', icon: Bookmark },
]

/** The list opens above its button, where the thumb reaches it. */
export function SidebarSectionPicker({
  value,
  onChange,
}: {
  value: SidebarSection
  onChange(section: SidebarSection): void
}) {
  const [isOpen, setOpen] = useState(false)
  const picker = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!isOpen) return
    const press = (event: PointerEvent) =>
      event.target instanceof Node && !picker.current?.contains(event.target) && setOpen(false)
    addEventListener('pointerdown', press)
    return () => removeEventListener('pointerdown', press)
  }, [isOpen])
  const current = SECTIONS.find(({ id }) => id === value)!
  return (
    <div className="section-picker" ref={picker}>
      {isOpen && (
        <div className="menu" role="listbox" aria-label="Section">
          {SECTIONS.filter(({ id }) => id !== 'search' || sidebarPanels.find(id)).map(({ id, label, icon }) => (
            <button
              key={id}
              type="button"
              role="option"
              aria-selected={id === value}
              className="row"
              onClick={() => {
                void hapticLight()
                onChange(id)
                setOpen(false)
              }}
            >
              <Icon of={icon} />
              {label}
            </button>
          ))}
        </div>
      )}
      <button
        type="button"
        className="row"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        onClick={() => {
          void hapticLight()
          setOpen(!isOpen)
        }}
      >
        <Icon of={current.icon} />
        <span className="cut">{current.label}</span>
        <Icon of={ChevronDown} className="end" />
      </button>
    </div>
  )
}

interface DrawerFooterProps {
  onOpenSettings(): void
  onOpenFeedback(): void
  onCloseDrawer?(): void
}

export function DrawerFooter({ onOpenSettings, onOpenFeedback, onCloseDrawer }: DrawerFooterProps) {
  const { t } = useTranslation('common')
  const path = appStore((state) => state.vaultPath)
  const withHaptic = (run: () => void) => () => {
    void hapticLight()
    run()
  }
  return (
    <div className="foot drawer-foot">
      <LifecycleBucketSwitcher onAfterSelect={onCloseDrawer} />
      <div className="card vault-card" title={path ?? undefined}>
        <Icon of={FolderOpen} />
        <div>
          <small>Vault</small>
          <b className="cut">{vaultName(path)}</b>
        </div>
      </div>
      <div className="pair">
        <Button icon={Settings} onClick={withHaptic(onOpenSettings)}>
          {t('settings')}
        </Button>
        {hasOverlay('feedback') && (
          <Button icon={MessageSquare} onClick={withHaptic(onOpenFeedback)}>
            {t('feedback')}
          </Button>
        )}
      </div>
    </div>
  )
}
