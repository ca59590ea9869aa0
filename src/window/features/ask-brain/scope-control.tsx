import { ChevronDown, FileText, Folder, Library } from 'lucide-react'
import { useState } from 'react'
import { vaultTree } from '#core/workspace/index.ts'
import { Icon, moveAlong, Popover } from '#core/ui/index.ts'
import { RightBarItemRow } from '#core/ui/parts/right-bar-parts.tsx'
import type { AskScopeChoice } from './ask-scope.ts'

const SCOPES = {
  note: { icon: FileText, label: 'This note' },
  folder: { icon: Folder, label: 'This folder' },
  global: { icon: Library, label: 'All notes' },
}

const numbers = new Intl.NumberFormat()

interface ScopeControlProps {
  choice: AskScopeChoice
  noteName: string | null
  folderName: string | null
  onChoose(choice: AskScopeChoice): void
}

export function ScopeControl({ choice, noteName, folderName, onChoose }: ScopeControlProps) {
  /** The button, while the menu is open below it. */
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  const noteCount = vaultTree(({ index }) => index?.fileCount ?? 0)
  const details = { note: noteName ?? 'Open a note', folder: folderName ?? 'No folder', global: 'Whole brain' }
  const shownDetail = choice === 'global' ? `${numbers.format(noteCount)} notes` : details[choice]
  const row = (value: AskScopeChoice, disabled = false) => (
    <RightBarItemRow
      icon={SCOPES[value].icon}
      label={SCOPES[value].label}
      detail={details[value]}
      active={value === choice}
      disabled={disabled}
      onClick={() => {
        onChoose(value)
        setOpener(null)
      }}
    />
  )
  return (
    <>
      <button
        type="button"
        className="row tall item-row"
        aria-haspopup="menu"
        aria-expanded={opener !== null}
        onClick={(event) => setOpener(opener ? null : event.currentTarget)}
      >
        <Icon of={SCOPES[choice].icon} />
        <span className="cut">
          <b>{SCOPES[choice].label}</b>
          <small className="cut">{shownDetail}</small>
        </span>
        <Icon of={ChevronDown} className="end turn" />
      </button>
      {opener && (
        <Popover opener={opener} label="Chatting With" className="ask-scopes" onClose={() => setOpener(null)}>
          <div role="menu" aria-label="Chatting With" onKeyDown={(event) => moveAlong(event, { upright: true })}>
            {row('note', noteName === null)}
            {row('folder', folderName === null)}
            {row('global')}
          </div>
        </Popover>
      )}
    </>
  )
}
