import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { settingsStore } from '#core/settings/index.ts'

const themeOf = (highlightActiveLine: boolean) => {
  const background = highlightActiveLine ? 'var(--fill)' : 'transparent'
  return EditorView.theme({
    '.cm-activeLine, .cm-activeLineGutter': { background: 'transparent' },
    // Callouts and code keep their own background.
    '&.cm-focused .cm-activeLine:not(.cm-callout-line):not(.cm-md-codeblock), &.cm-focused .cm-activeLineGutter': {
      background,
      borderRadius: 'var(--radius-1)',
    },
  })
}

const [withLine, plain] = [themeOf(true), themeOf(false)]

/** Only the styles that depend on settings. All others are in the style sheet. */
export const editorTheme = (): Extension =>
  settingsStore.getState().getSetting('editor.highlightActiveLine') ? withLine : plain
