import { Menu, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { onboardingExperiment } from '#core/telemetry/onboarding-experiment.ts'
import { uiController } from '#core/workspace/ui-controller.ts'
import { useTranslation } from '#core/language/index.ts'
import { leaveField } from '#core/focus/typed-ahead.ts'
import { IconButton, Modal, useIsMobile } from '#core/ui/index.ts'
import { DynamicTemplatesConsentDialog } from '../editors/dynamic-templates-consent-dialog.tsx'
import { SettingsContent } from './settings-content.tsx'
import { SettingsSidebar } from './settings-sidebar.tsx'
import { useSettingChanges } from './use-setting-changes.ts'
import './settings-modal.css'

export interface SettingsModalProps {
  onClose(): void
  /** Read once, when the screen opens. */
  initialCategory?: string
  /** The English name of a group in that category. */
  initialGroup?: string
}

/** The settings over the main window. Nothing of its own state outlives it. */
export default function SettingsModal({ initialCategory, initialGroup, ...props }: SettingsModalProps) {
  const { t } = useTranslation('settings')
  const [category, setCategory] = useState(initialCategory ?? 'editor')
  const [group, setGroup] = useState(initialGroup)
  const [query, setQuery] = useState('')
  const [isDrawerOpen, setDrawerOpen] = useState(false)
  const [isDevMode, setDevMode] = useState(() => uiController.isDevMode())
  const isNarrow = useIsMobile()
  const changes = useSettingChanges()
  useEffect(() => onboardingExperiment.settingsViewed(), [])

  const onClose = () => {
    leaveField()
    // Their own shortcut opens them again at once.
    document.querySelector<HTMLElement>('.settings-modal')?.focus()
    props.onClose()
  }
  const openCategory = (next: string) => {
    setCategory(next)
    setGroup(undefined)
    setQuery('')
    setDrawerOpen(false)
    if (next !== 'shortcuts') changes.discardBindings()
  }
  const toggleDevMode = () => {
    uiController.setDevMode(!isDevMode)
    setDevMode(!isDevMode)
  }
  const closeButton = <IconButton icon={X} label="Close" onClick={onClose} />
  const sidebar = (
    <SettingsSidebar
      {...{ category, query, isDevMode, onClose }}
      closeButton={isNarrow ? null : closeButton}
      onQuery={setQuery}
      onSearched={() => setDrawerOpen(false)}
      onCategory={openCategory}
      onToggleDevMode={toggleDevMode}
    />
  )
  return (
    <>
      {/* The dialog above answers to Escape alone. */}
      <Modal
        className={`settings-modal ${isNarrow ? 'narrow' : ''}`}
        label={t('title', 'Settings')}
        // New shortcuts wait until they are confirmed.
        givesWay={!changes.pendingBindings.size}
        blockEscape={changes.isAskingConsent}
        onClose={onClose}
      >
        {isNarrow && (
          <header className="top">
            <IconButton
              icon={Menu}
              label="Categories"
              aria-expanded={isDrawerOpen}
              onClick={() => setDrawerOpen(!isDrawerOpen)}
            />
            <h2>{t('title', 'Settings')}</h2>
            {closeButton}
          </header>
        )}
        {isNarrow ? (
          <div
            className={`side-drawer ${isDrawerOpen ? 'open' : ''}`}
            onClick={(event) => event.target === event.currentTarget && setDrawerOpen(false)}
          >
            {sidebar}
          </div>
        ) : (
          sidebar
        )}
        <SettingsContent {...{ category, group, query, changes }} onGoToAccount={() => openCategory('account')} />
      </Modal>
      <DynamicTemplatesConsentDialog
        isOpen={changes.isAskingConsent}
        onCancel={changes.endConsent}
        onConfirm={changes.giveConsent}
      />
    </>
  )
}
