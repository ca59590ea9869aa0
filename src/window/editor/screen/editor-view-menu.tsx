import { Code, Ellipsis, Eye, FileCode, FileDown, FileText, Maximize, Printer, TextAlignJustify } from 'lucide-react'
import { uiController, uiStore } from '#core/workspace/index.ts'
import { getPlatformCapabilities } from '#core/platform/index.ts'
import { type ExportFormat } from '#core/export/index.ts'
import { settingsStore, useSetting } from '#core/settings/index.ts'
import { IconButton, showMenu, type IconShape, type MenuEntry } from '#core/ui/index.ts'
import { formatShortcut } from '#shared/settings/index.ts'
import { exportShownNote } from './export-shown-note.ts'
import { noteParts, type NotePartProps } from './note-parts.ts'

const mac = navigator.platform.startsWith('Mac')

const exports: [format: ExportFormat, label: string, icon: IconShape][] = [
  ['pdf', 'PDF', FileDown],
  ['html', 'HTML', FileCode],
  ['markdown', 'Markdown', FileText],
  ['print', 'Print', Printer],
]

noteParts.menu.add({
  id: 'export',
  entriesFor({ editor }) {
    // The entries of an open menu don't change, so they can't wait until the note's text is published.
    const mayHaveText = editor.isReading || editor.view.state.doc.length > 0
    if (!getPlatformCapabilities().fileExport || !mayHaveText) return []
    return [
      { caption: 'Export' },
      ...exports.map(([format, label, icon]) => ({ label, icon, run: () => void exportShownNote(editor, format) })),
    ]
  },
})

/** The menu that changes how the note is shown, and what can be done with it. */
export function EditorViewMenu({ editor, path }: NotePartProps) {
  const [isReadable, setReadable] = useSetting('editor.readableLineLength')
  const previewMode = uiStore((state) => state.previewMode)
  const rawMode = uiStore((state) => state.rawMode)
  const zenKeys = settingsStore((state) => formatShortcut(state.getSetting('shortcuts.zenMode'), mac))
  const panels = noteParts.beside.entries.map(({ label, icon, useIsOpen, toggle }) => ({
    label,
    icon,
    // The parts are all registered before the first editor is shown, so their hooks keep their order.
    // oxlint-disable-next-line react/rules-of-hooks
    checked: useIsOpen(),
    run: toggle,
  }))

  const entries = (): MenuEntry[] => [
    ...panels,
    ...(panels.length ? (['line'] as const) : []),
    { label: 'Preview mode', icon: Eye, checked: previewMode, run: () => void uiController.togglePreviewMode() },
    { label: 'Raw editing', icon: Code, checked: rawMode, run: () => void uiController.toggleRawMode() },
    { label: 'Readable width', icon: TextAlignJustify, checked: isReadable, run: () => setReadable(!isReadable) },
    { label: 'Zen Mode', icon: Maximize, keys: zenKeys, run: () => void uiController.toggleZenMode() },
    ...noteParts.menu.entries.flatMap((section) => {
      const more = section.entriesFor({ editor, path })
      return more.length ? ['line' as const, ...more] : []
    }),
  ]
  async function choose(button: HTMLElement) {
    // The user goes on typing in the text.
    if ((await showMenu(entries(), button)) && document.activeElement === button) editor.view.focus()
  }
  return (
    <IconButton
      icon={Ellipsis}
      label="View options"
      aria-haspopup="menu"
      className={isReadable || previewMode || rawMode || panels.some(({ checked }) => checked) ? 'in-use' : ''}
      onClick={(event) => void choose(event.currentTarget)}
    />
  )
}
