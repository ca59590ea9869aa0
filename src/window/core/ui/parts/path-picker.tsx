import { CornerLeftUp, File, Folder } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { PathRequest, PickerEntry } from '#shared/channels/protocol.ts'
import { pathBaseName, withExtension } from '#shared/paths/index.ts'
import { goToEndWhenDrawn } from '../../focus/select-when-drawn.ts'
import { Button } from './button.tsx'
import { confirmAction, Dialog } from './dialog.tsx'
import { TextField } from './field.tsx'
import { Row } from './row.tsx'
import { VirtualList } from './virtual-list.tsx'
import { once } from '../../lib/once.ts'
import './path-picker.css'

const UP: PickerEntry = { name: '..', isFolder: true }
const ACTIONS = { folder: 'Choose', file: 'Open', save: 'Save' }

const names = once(() => new Intl.Collator(undefined, { numeric: true }))
const foldersFirst = (one: PickerEntry, other: PickerEntry) =>
  Number(other.isFolder) - Number(one.isFolder) || names().compare(one.name, other.name)

/** Undefined while the folder is being read, null if it can't be read. */
function useEntries(folder: string, list: PathRequest['list']): PickerEntry[] | null | undefined {
  const [read, setRead] = useState<{ folder: string; entries: PickerEntry[] | null }>()
  useEffect(() => {
    let wanted = true
    const take = (entries: PickerEntry[] | null) =>
      wanted && setRead({ folder, entries: entries?.sort(foldersFirst) ?? null })
    list(folder).then(take, () => take(null))
    return () => void (wanted = false)
  }, [folder, list])
  return read?.folder === folder ? read.entries : undefined
}

/** Chooses a folder or file if the desktop has no dialog for that. The list completes the path in the field. */
export default function PathPicker({ kind, title, button, start, extensions, list, answer }: PathRequest) {
  const field = useRef<HTMLInputElement>(null)
  const [path, setPath] = useState(start)
  useEffect(() => goToEndWhenDrawn(field.current), [])
  const [reached, setReached] = useState(-1)
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  const name = path.slice(folder.length)
  const entries = useEntries(folder, list)
  const named = entries?.find((entry) => entry.name === name)
  // When saving, the file name is kept while the folder changes, and doesn't filter the list.
  const [sought, kept] = kind === 'save' ? ['', named?.isFolder ? '' : name] : [name.toLowerCase(), '']

  const isWanted = (file: string) => kind !== 'folder' && (extensions?.some((end) => file.endsWith(`.${end}`)) ?? true)
  const found = (entries ?? []).filter((entry) => {
    const lower = entry.name.toLowerCase()
    return (sought ? lower.startsWith(sought) : !lower.startsWith('.')) && (entry.isFolder || isWanted(lower))
  })
  const shown = sought || folder === '/' ? found : [UP, ...found]

  const isChoice = {
    folder: name ? named?.isFolder : entries,
    file: named && !named.isFolder,
    save: entries && name.trim() && !named?.isFolder,
  }[kind]

  function write(next: string) {
    setPath(next)
    setReached(-1)
    field.current?.focus()
  }

  function enter(entry: PickerEntry) {
    if (entry === UP) write(folder.replace(/(?<![^/])[^/]*\/$/, '') + kept)
    else write(entry.isFolder ? `${folder}${entry.name}/${kept}` : folder + entry.name)
  }

  async function choose() {
    if (kind !== 'save') return answer(path)
    const full = withExtension(path, extensions)
    const text = `“${pathBaseName(full)}” already exists.`
    const isTaken = entries?.some((entry) => folder + entry.name === full)
    if (!isTaken || (await confirmAction({ title: 'Replace the file?', text, action: 'Replace', danger: true })))
      answer(full)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown') setReached(Math.min(reached + 1, shown.length - 1))
    else if (event.key === 'ArrowUp') setReached(Math.max(reached - 1, -1))
    else if (event.key !== 'Enter') return
    else if (shown[reached]) enter(shown[reached])
    else if (isChoice) void choose()
    else if (named) enter(named)
    event.preventDefault()
  }

  const footer = (
    <>
      <Button kind="plain" onClick={() => answer(null)}>
        Cancel
      </Button>
      <Button kind="main" disabled={!isChoice} onClick={() => void choose()}>
        {button ?? ACTIONS[kind]}
      </Button>
    </>
  )
  return (
    <Dialog
      title={title}
      footer={footer}
      clickAway={false}
      onClose={() => answer(null)}
      style={{ width: 'min(92vw, 540px)' }}
    >
      <div className="path-picker">
        <TextField ref={field} label="Path" dir="ltr" value={path} onChange={write} onKeyDown={onKeyDown} />
        {entries === null ? (
          <p className="hint">There is no folder here that can be read.</p>
        ) : (
          <VirtualList key={folder} items={shown} keyOf={(entry) => entry.name} reveal={reached}>
            {(entry, at) => (
              <Row
                icon={entry === UP ? CornerLeftUp : entry.isFolder ? Folder : File}
                chosen={at === reached}
                tabIndex={-1}
                onClick={() => enter(entry)}
              >
                {entry === UP ? 'Parent folder' : entry.name}
              </Row>
            )}
          </VirtualList>
        )}
      </div>
    </Dialog>
  )
}
