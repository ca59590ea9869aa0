import { createRoot } from 'react-dom/client'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { migrateStoredSettings } from '#shared/settings/index.ts'
import { applySettingsToDocument } from '#core/settings/appearance.ts'
import { startWindow } from '#shell/index.ts'
import { Gallery } from './gallery.tsx'
import { sampleNotes } from './sample-notes.ts'

/**
 * `?gallery` shows all parts, `?gallery=window` the main window over a vault in memory. Both take
 * `theme`, `mode`, `accent`, `font`, `dir` and `compact`, so that every look has an address;
 * the window also `notes`, the size of a large vault, and `empty`.
 */
export function startGallery(root: HTMLElement) {
  const ask = new URLSearchParams(location.search)
  const settings = {
    'appearance.appTheme': ask.get('theme') ?? 'default',
    'appearance.theme': ask.get('mode') ?? 'dark',
    'appearance.accentColor': ask.get('accent') ?? 'orange',
    'appearance.compactMode': ask.has('compact'),
    // The window takes its direction from the language.
    'appearance.language': ask.get('dir') === 'rtl' ? 'ar' : 'en',
    'editor.fontFamily': ask.get('font') ?? '',
    'editor.showSelectionToolbar': true,
  }
  document.documentElement.dir = ask.get('dir') ?? 'ltr'
  if (ask.get('gallery') === 'window') {
    const notes = { ...sampleNotes }
    for (let count = 0; count < Number(ask.get('notes') ?? 0); count++)
      notes[`Archive/Note ${count}.md`] = `Note ${count}\n`
    const fake = createFakeBridge({ vaultPath: ask.has('empty') ? null : '/home/me/Harbour notes', notes, settings })
    window.appBridge = fake.bridge
    Object.assign(window, { fake })
    startWindow(root)
    return
  }
  applySettingsToDocument(migrateStoredSettings(settings).settings)
  createRoot(root).render(<Gallery />)
}
