/** What the first run offers to choose from. */
export const THEME_CHOICES = [
  { id: 'light', label: 'Light', description: 'Clean and bright', sample: '#f8fafc', stripe: '#1a1814' },
  { id: 'dark', label: 'Classic', description: 'Easy on the eyes', sample: '#0f172a', stripe: '#e2e8f0' },
] as const

/** The first one stands in for an unknown id. */
export const ACCENT_CHOICES = [
  { id: 'orange', color: '#f97316', label: 'Orange' },
  { id: 'purple', color: '#8b5cf6', label: 'Purple' },
  { id: 'blue', color: '#3b82f6', label: 'Blue' },
  { id: 'green', color: '#22c55e', label: 'Green' },
  { id: 'pink', color: '#ec4899', label: 'Pink' },
] as const

const preset = (
  id: string,
  name: string,
  [h1, h2, h3, h4, bold, italic]: [string, string, string, string, string, string],
) => ({
  id,
  name,
  colors: { h1, h2, h3, h4, bold, italic },
})

export const EDITOR_STYLE_PRESETS = [
  preset('default', 'Default', ['#f97316', '#ea580c', '#c2410c', '#9a3412', '#fb923c', '#94a3b8']),
  preset('nord', 'Nord', ['#88c0d0', '#81a1c1', '#5e81ac', '#b48ead', '#eceff4', '#a3be8c']),
  preset('catppuccin', 'Catppuccin', ['#f38ba8', '#a6e3a1', '#89b4fa', '#cba6f7', '#fab387', '#f5c2e7']),
  preset('tokyo', 'Tokyo Night', ['#bb9af7', '#7aa2f7', '#7dcfff', '#73daca', '#ff9e64', '#c0caf5']),
  preset('dracula', 'Dracula', ['#ff79c6', '#bd93f9', '#8be9fd', '#50fa7b', '#ffb86c', '#f1fa8c']),
  preset('solarized', 'Solarized', ['#268bd2', '#2aa198', '#859900', '#b58900', '#cb4b16', '#6c71c4']),
  preset('github', 'GitHub', ['#ff7b72', '#79c0ff', '#a5d6ff', '#d2a8ff', '#ffa657', '#8b949e']),
]
