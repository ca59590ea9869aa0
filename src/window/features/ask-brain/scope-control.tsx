import { ChevronDown, FileText, Folder, Library } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { vaultTree } from '#core/workspace/index.ts'
import { Icon, moveAlong } from '#core/ui/index.ts'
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
  const [isOpen, setOpen] = useState(false)
  const control = useRef<HTMLDivElement>(null)
  const button = useRef<HTMLButtonElement>(null)
  const noteCount = vaultTree(({ index }) => index?.fileCount ?? 0)
  useEffect(() => {
    if (!isOpen) return
    control.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus()
    const leave = (event: PointerEvent) => !control.current?.contains(event.target as Node) && setOpen(false)
    addEventListener('pointerdown', leave, true)
    return () => removeEventListener('pointerdown', leave, true)
  }, [isOpen])

  const close = () => {
    setOpen(false)
    button.current?.focus()
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveAlong(event, { upright: true })
    event.preventDefault()
    event.stopPropagation()
    close()
  }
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
        close()
      }}
    />
  )
  return (
    <div className="scope" ref={control}>
      <button
        type="button"
        ref={button}
        className="row tall item-row"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon of={SCOPES[choice].icon} />
        <span className="cut">
          <b>{SCOPES[choice].label}</b>
          <small className="cut">{shownDetail}</small>
        </span>
        <Icon of={ChevronDown} className="end turn" />
      </button>
      {isOpen && (
        <div className="menu" role="menu" aria-label="Chatting With" onKeyDown={onKeyDown}>
          {row('note', noteName === null)}
          {row('folder', folderName === null)}
          {row('global')}
        </div>
      )}
    </div>
  )
}
