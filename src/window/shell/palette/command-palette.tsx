import { Search, X } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { placeBehind } from '#core/focus/focus-trail.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { runCommand, type CommandCategory } from '#core/registry/commands.ts'
import { bindingOf, keysOfCommand, useAppTheme } from '#core/settings/index.ts'
import { Icon, IconButton, Modal, usePaletteListNavigation } from '#core/ui/index.ts'
import { PaletteField, PaletteHints, PaletteRow } from '#core/ui/parts/palette-parts.tsx'
import { matchesShortcut } from '#shared/settings/index.ts'
import { paletteCommands, type PaletteCommand } from './palette-commands.ts'
import { wordingOf } from './palette-wording.ts'
import { createCommandSearch, groupCommands } from './search-commands.ts'

const HEADINGS: Record<CommandCategory, string> = {
  file: 'File',
  navigation: 'Navigation',
  view: 'View',
  panel: 'Panels',
  edit: 'Edit',
  ai: 'AI',
}

export const commandPaletteTelemetry = {
  commandUsed: (id: string) => trackEvent('command_palette_used', { command: id }),
}

/** Lists all commands. Words find them by title, description and keywords. */
export default function CommandPalette({ onClose }: { onClose(): void }) {
  const wording = wordingOf(useAppTheme())
  const [words, setWords] = useState('')
  // Where the palette leads back to.
  const [isInNote] = useState(() => {
    const { activeElement } = document
    return activeElement instanceof HTMLElement && Boolean(placeBehind(activeElement)?.closest('.cm-content'))
  })
  const commands = useMemo(() => paletteCommands(), [])
  const search = useMemo(() => createCommandSearch(commands), [commands])
  const { items: found, areGuesses } = useMemo(() => search(words), [search, words])
  const groups = useMemo(() => groupCommands(found), [found])
  const items = groups.flatMap((group) => group.commands)

  function choose(item: PaletteCommand) {
    onClose()
    commandPaletteTelemetry.commandUsed(item.id)
    runCommand(item.id, 'palette')
  }
  const { selectedIndex, setSelectedIndex, handleKeyDown, resultsRef } = usePaletteListNavigation({
    items,
    areGuesses,
    onSelect: choose,
  })
  // The first frame draws only the rows that fit into the list, which is half as high as the window.
  const drawn = useDeferredValue(
    Infinity,
    isNativeMobile() ? Infinity : Math.ceil(innerHeight / 2 / (wording.isPlain ? 30 : 44)),
  )

  function group(name: string, inside: readonly PaletteCommand[]) {
    const first = items.indexOf(inside[0]!)
    if (first >= drawn) return null
    return (
      <div key={name} role="group" aria-label={name}>
        <div className="caption" aria-hidden>
          {wording.heading(name)}
        </div>
        {inside.slice(0, drawn - first).map((item, at) => (
          <PaletteRow
            key={item.id}
            id="palette"
            title={wording.title(item.title)}
            subtitle={item.description}
            icon={item.icon}
            shortcut={isNativeMobile() ? '' : keysOfCommand(item, isInNote)}
            index={first + at}
            isSelected={first + at === selectedIndex}
            isPlain={wording.isPlain}
            onClick={() => choose(item)}
          />
        ))}
      </div>
    )
  }
  const [nothing, more] = wording.nothing(words)
  return (
    <Modal givesWay onClose={onClose} label="Command palette" className={`palette command-palette ${wording.family}`}>
      <PaletteField
        id="palette"
        label="Command palette"
        placeholder={wording.placeholder}
        value={words}
        selected={selectedIndex}
        onChange={(text) => {
          setWords(text)
          setSelectedIndex(null)
        }}
        onKeyDown={(event) => {
          const binding = bindingOf('shortcuts.commandPalette')
          if (!binding || !matchesShortcut(event, binding, isMacPlatform())) return handleKeyDown(event)
          // The shortcut of the palette closes it again. No other listener may handle it, or the palette would reopen.
          event.preventDefault()
          onClose()
        }}
      >
        <IconButton icon={X} label="Close" onClick={onClose} />
      </PaletteField>
      <div className="found" id="palette-results" role="listbox" aria-label="Results" ref={resultsRef}>
        {groups.map(({ category, commands: inside }) => group(HEADINGS[category] ?? category, inside))}
      </div>
      {!items.length && words && (
        <div className="empty">
          <Icon of={Search} />
          <b>{nothing}</b>
          {more}
        </div>
      )}
      {!isNativeMobile() && <PaletteHints {...wording} choose={wording.run} count={wording.count(found.length)} />}
    </Modal>
  )
}
