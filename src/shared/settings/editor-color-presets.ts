import type { AppThemeId } from './app-themes.ts'

export const EDITOR_STYLE_ELEMENTS = ['h1', 'h2', 'h3', 'h4', 'bold', 'italic', 'link', 'code', 'blockquote'] as const

export type EditorStyleElement = (typeof EDITOR_STYLE_ELEMENTS)[number]
type EditorColors = Record<EditorStyleElement, string>

export interface EditorColorPreset {
  name: string
  colors: EditorColors
}

/** Colours in the order of the elements above. */
function preset(name: string, ...colors: string[]): EditorColorPreset {
  return {
    name,
    colors: Object.fromEntries(EDITOR_STYLE_ELEMENTS.map((element, at) => [element, colors[at]])) as EditorColors,
  }
}

export const EDITOR_COLOR_PRESETS: readonly EditorColorPreset[] = [
  preset('Gruvbox', '#fb4934', '#b8bb26', '#fabd2f', '#83a598', '#fe8019', '#d3869b', '#8ec07c', '#fabd2f', '#928374'),
  preset('Nord', '#88c0d0', '#81a1c1', '#5e81ac', '#b48ead', '#eceff4', '#a3be8c', '#8fbcbb', '#ebcb8b', '#4c566a'),
  preset(
    'Kanagawa Lotus',
    '#c84053',
    '#4d699b',
    '#597b75',
    '#624c83',
    '#545464',
    '#716e61',
    '#4d699b',
    '#cc6d00',
    '#716e61',
  ),
  preset(
    'Tokyo Night',
    '#bb9af7',
    '#7aa2f7',
    '#7dcfff',
    '#73daca',
    '#ff9e64',
    '#c0caf5',
    '#2ac3de',
    '#9ece6a',
    '#565f89',
  ),
  preset('Dracula', '#ff79c6', '#bd93f9', '#8be9fd', '#50fa7b', '#ffb86c', '#f1fa8c', '#8be9fd', '#f1fa8c', '#6272a4'),
  preset(
    'Solarized',
    '#cb4b16',
    '#859900',
    '#2aa198',
    '#268bd2',
    '#b58900',
    '#6c71c4',
    '#2aa198',
    '#d33682',
    '#657b83',
  ),
  preset('Monokai', '#f92672', '#a6e22e', '#66d9ef', '#fd971f', '#e6db74', '#ae81ff', '#66d9ef', '#e6db74', '#75715e'),
  preset('One Dark', '#e06c75', '#98c379', '#61afef', '#c678dd', '#e5c07b', '#56b6c2', '#61afef', '#d19a66', '#5c6370'),
  preset(
    'Catppuccin',
    '#f38ba8',
    '#a6e3a1',
    '#89b4fa',
    '#cba6f7',
    '#fab387',
    '#f5c2e7',
    '#94e2d5',
    '#f9e2af',
    '#6c7086',
  ),
]

const APP_THEME_PRESET_NAMES: Partial<Record<AppThemeId, string>> = {
  nord: 'Nord',
  'kanagawa-lotus': 'Kanagawa Lotus',
  dracula: 'Dracula',
  'solarized-dark': 'Solarized',
  'catppuccin-mocha': 'Catppuccin',
}

/** The editor colours that an app theme brings, if it brings any. */
export function editorPresetForAppTheme(themeId: AppThemeId): EditorColorPreset | undefined {
  const name = APP_THEME_PRESET_NAMES[themeId]
  return name === undefined ? undefined : EDITOR_COLOR_PRESETS.find((preset) => preset.name === name)
}
