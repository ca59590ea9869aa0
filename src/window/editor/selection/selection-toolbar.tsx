import { repositionTooltips, type EditorView } from '@codemirror/view'
import { ChevronDown, Pilcrow, Sparkles } from 'lucide-react'
import { useLayoutEffect, type KeyboardEvent, type ReactNode, type SyntheticEvent } from 'react'
import { trackEvent } from '#core/telemetry/index.ts'
import { Icon, moveAlong, showMenu, type IconShape } from '#core/ui/index.ts'
import { SELECTION_TOOLBAR_ACTIONS, type SelectionToolbarAction } from './toolbar-actions.ts'
import './selection-toolbar.css'

const { format, headings, more, ai, compact } = SELECTION_TOOLBAR_ACTIONS

type Press = 'onMouseDown' | 'onPointerDown'

/** Acts as soon as the button is pressed, so that the text keeps focus and selection. Keys send only the click. */
const pressed = (press: Press, act: (button: HTMLElement) => void) => ({
  [press](event: SyntheticEvent<HTMLElement, MouseEvent>) {
    event.preventDefault()
    event.stopPropagation()
    if (event.nativeEvent.button === 0) act(event.currentTarget)
  },
  onClick(event: SyntheticEvent<HTMLElement, MouseEvent>) {
    if (event.nativeEvent.detail === 0) act(event.currentTarget)
  },
})

function run(view: EditorView, { id, run: act }: SelectionToolbarAction) {
  if (act(view)) trackEvent('selection_toolbar_action', { action: id })
  view.focus()
}

interface ButtonProps {
  view: EditorView
  action: SelectionToolbarAction
  press?: Press
  /** Beside the icon, instead of in the tooltip. */
  showsLabel?: boolean
}

function SelectionToolbarButton({ view, action, press = 'onMouseDown', showsLabel }: ButtonProps) {
  const { label, icon } = action
  return (
    <button
      type="button"
      className={showsLabel ? 'button plain' : 'icon-button'}
      aria-label={label}
      data-tip={showsLabel ? undefined : label}
      {...pressed(press, () => run(view, action))}
    >
      <Icon of={icon} />
      {showsLabel && label}
    </button>
  )
}

interface MenuProps {
  view: EditorView
  label: string
  icon: IconShape
  actions: readonly SelectionToolbarAction[]
  press?: Press
  showsLabel?: boolean
  onOpen?(): void
}

function SelectionToolbarMenu({ view, label, icon, actions, press = 'onMouseDown', showsLabel, onOpen }: MenuProps) {
  async function toggle(button: HTMLElement) {
    if (button.ariaExpanded !== 'true') onOpen?.()
    const entries = actions.map((action) => ({
      label: action.label,
      icon: action.icon,
      // The text may have changed, and the toolbar gone, while the menu was open.
      run: () => button.isConnected && run(view, action),
    }))
    const isChosen = (await showMenu(entries, button)) !== null
    // Without the focus the toolbar is hidden, and can't take it back.
    if (!isChosen && [button, document.body].includes(document.activeElement as HTMLElement)) view.focus()
  }
  return (
    <button
      type="button"
      className={showsLabel ? 'button plain' : 'icon-button drops'}
      aria-label={label}
      aria-haspopup="menu"
      aria-expanded={false}
      data-tip={showsLabel ? undefined : label}
      {...pressed(press, (button) => void toggle(button))}
    >
      <Icon of={icon} />
      {showsLabel && label}
      <Icon of={ChevronDown} small />
    </button>
  )
}

function Bar({ view, label, children }: { view: EditorView; label: string; children: ReactNode }) {
  // The editor placed it while it was still empty.
  useLayoutEffect(() => repositionTooltips(view), [view])
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Escape') return moveAlong(event)
    event.preventDefault()
    event.stopPropagation()
    view.focus()
  }
  return (
    <div
      role="toolbar"
      aria-label={label}
      aria-keyshortcuts="F10"
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={onKeyDown}
    >
      {children}
    </div>
  )
}

export const SelectionToolbar = ({ view }: { view: EditorView }) => (
  <Bar view={view} label="Format selected text">
    {format.map((action) => (
      <SelectionToolbarButton key={action.id} view={view} action={action} />
    ))}
    <i className="divider" />
    <SelectionToolbarMenu view={view} label="AI transforms" icon={ai[0]!.icon} actions={ai} />
    <SelectionToolbarMenu view={view} label="Headings" icon={headings[0]!.icon} actions={headings} />
    <SelectionToolbarMenu view={view} label="More formatting" icon={Pilcrow} actions={more} />
  </Bar>
)

export const MobileSelectionToolbar = ({ view }: { view: EditorView }) => (
  <Bar view={view} label="Actions for selected text">
    {compact.map((action) => (
      <SelectionToolbarButton key={action.id} view={view} action={action} press="onPointerDown" showsLabel />
    ))}
    <SelectionToolbarMenu
      view={view}
      label="Ask Yorv"
      icon={Sparkles}
      actions={ai}
      press="onPointerDown"
      showsLabel
      onOpen={() => trackEvent('selection_toolbar_action', { action: 'mobile_ask_yorv' })}
    />
  </Bar>
)
