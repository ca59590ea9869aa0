import { FileText, Search, X } from 'lucide-react'
import { useDeferredValue, useLayoutEffect, useMemo, useState } from 'react'
import { notesController, writeIn } from '#core/notes/index.ts'
import { isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { runCommand, type CommandCategory } from '#core/registry/commands.ts'
import { bindingOf, keysOfCommand, useAppTheme } from '#core/settings/index.ts'
import { Icon, IconButton, Modal, usePaletteListNavigation } from '#core/ui/index.ts'
import { PaletteField, PaletteHints, PaletteRow } from '#core/ui/parts/palette-parts.tsx'
import { matchesShortcut } from '#shared/settings/index.ts'
import { foldPathText, pathDirName } from '#shared/paths/index.ts'
import { paletteCommands, type PaletteCommand } from './palette-commands.ts'
import { wordingOf } from './palette-wording.ts'
import { createCommandSearch, groupCommands } from './search-commands.ts'
import { searchNoteNames, type NoteHit } from './search-note-names.ts'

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

/** Finds notes with these words in their names. The old results stay until the new ones are ready. */
function useNoteHits(words: string): NoteHit[] {
  const [hits, setHits] = useState<NoteHit[]>([])
  useLayoutEffect(() => {
    let isWanted = true
    void searchNoteNames(appStore.getState().notes, words, setHits, () => isWanted)
    return () => void (isWanted = false)
  }, [words])
  const wanted = foldPathText(words.trim())
  return wanted ? hits.filter(({ path }) => foldPathText(path).includes(wanted)) : []
}

function folderOf(path: string): string {
  const root = appStore.getState().vaultPath ?? ''
  return pathDirName(path).slice(root.length + 1)
}

type Item = PaletteCommand | NoteHit

/** Finds commands and notes by their names. */
export default function CommandPalette({ onClose }: { onClose(): void }) {
  const wording = wordingOf(useAppTheme())
  const [words, setWords] = useState('')
  const commands = useMemo(() => paletteCommands(), [])
  const search = useMemo(() => createCommandSearch(commands), [commands])
  const found = useMemo(() => search(words), [search, words])
  const groups = useMemo(() => groupCommands(found), [found])
  const notes = useNoteHits(words)
  // Notes that contain the words come before commands that are only spelled similarly.
  const wanted = words.trim().toLowerCase()
  const isNoteMeant = notes.length > 0 && !found.some(({ title }) => title.toLowerCase().includes(wanted))
  const inGroups = groups.flatMap((group) => group.commands)
  const items: Item[] = isNoteMeant ? [...notes, ...inGroups] : [...inGroups, ...notes]

  function choose(item: Item) {
    onClose()
    if ('path' in item) {
      notesController.open(item.path, false, 'search')
      return writeIn(item.path)
    }
    commandPaletteTelemetry.commandUsed(item.id)
    runCommand(item.id, 'palette')
  }
  const { selectedIndex, setSelectedIndex, handleKeyDown, resultsRef } = usePaletteListNavigation({
    items,
    onSelect: choose,
  })
  // The first frame draws only the rows that fit into the list, which is half as high as the window.
  const drawn = useDeferredValue(
    Infinity,
    isNativeMobile() ? Infinity : Math.ceil(innerHeight / 2 / (wording.isPlain ? 30 : 44)),
  )

  const rowOf = (item: Item, index: number) => {
    const isNote = 'path' in item
    return (
      <PaletteRow
        key={isNote ? item.path : item.id}
        id="palette"
        title={isNote ? item.name : wording.title(item.title)}
        subtitle={isNote ? folderOf(item.path) : item.description}
        icon={isNote ? FileText : item.icon}
        shortcut={isNote || isNativeMobile() ? '' : keysOfCommand(item)}
        index={index}
        isSelected={index === selectedIndex}
        isPlain={wording.isPlain}
        onClick={() => choose(item)}
      />
    )
  }
  function group(name: string, inside: readonly Item[]) {
    const first = items.indexOf(inside[0]!)
    if (first < 0 || first >= drawn) return null
    return (
      <div key={name} role="group" aria-label={name}>
        <div className="caption" aria-hidden>
          {wording.heading(name)}
        </div>
        {inside.slice(0, drawn - first).map((item, at) => rowOf(item, first + at))}
      </div>
    )
  }
  const [nothing, more] = wording.nothing(words)
  return (
    <Modal onClose={onClose} label="Command palette" className={`palette command-palette ${wording.family}`}>
      <PaletteField
        id="palette"
        label="Command palette"
        placeholder={wording.placeholder}
        value={words}
        selected={items.length ? selectedIndex : -1}
        onChange={(text) => {
          setWords(text)
          setSelectedIndex(0)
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
        {isNoteMeant && group('Notes', notes)}
        {groups.map(({ category, commands: inside }) => group(HEADINGS[category] ?? category, inside))}
        {!isNoteMeant && group('Notes', notes)}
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
