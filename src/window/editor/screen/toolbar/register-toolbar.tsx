import { isNativeMobile } from '#core/platform/index.ts'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { useSetting } from '#core/settings/index.ts'
import { noteParts, type NotePartProps } from '../note-parts.ts'
import styles from './editor-toolbar.module.css'

// It keeps its room while it loads, so that the text does not move.
const room = <div className={styles.toolbar} />
const { View: EditorToolbar } = lazyComponent(() => import('./editor-toolbar.tsx'), room)

function WantedToolbar(note: NotePartProps) {
  const [isWanted] = useSetting('editor.showToolbar')
  return isWanted && !isNativeMobile() && <EditorToolbar {...note} />
}

noteParts.toolbars.add({ id: 'formatting', View: WantedToolbar })

if (isNativeMobile())
  noteParts.footers.add({ id: 'phone-formatting', load: () => import('./mobile-editor-toolbar.tsx') })
