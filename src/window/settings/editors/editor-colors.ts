import type { EditorStyleElement } from '#shared/settings/index.ts'

export const EDITOR_COLOR_LABELS: Readonly<Record<EditorStyleElement, string>> = {
  h1: 'Heading 1',
  h2: 'Heading 2',
  h3: 'Heading 3',
  h4: 'Heading 4',
  bold: 'Bold',
  italic: 'Italic',
  link: 'Links',
  code: 'Inline Code',
  blockquote: 'Blockquotes',
}

export type ThemeColors = Partial<Record<EditorStyleElement, string>>
/** The colours by app theme. */
export type EditorStyles = Readonly<Record<string, ThemeColors>>

export function parseEditorStyles(json: string): EditorStyles {
  try {
    const styles: unknown = JSON.parse(json || '{}')
    if (styles && typeof styles === 'object' && !Array.isArray(styles)) return styles as EditorStyles
    throw new Error('Editor styles must be an object')
  } catch (error) {
    console.warn('[settings] malformed editor styles JSON', error)
    return {}
  }
}

/** Nothing is kept for a theme without colours of its own. */
export function withThemeColors(styles: EditorStyles, theme: string, colors: ThemeColors): EditorStyles {
  const { [theme]: _old, ...others } = styles
  return Object.keys(colors).length ? { ...styles, [theme]: colors } : others
}
