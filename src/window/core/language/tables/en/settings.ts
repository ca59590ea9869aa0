import type { TextTable } from '#shared/language'
import { SETTINGS, SETTINGS_CATEGORIES } from '#shared/settings'

/** Names and descriptions of settings stand in the registry, in English. */
const textsOf = (field: 'title' | 'description') =>
  Object.fromEntries(SETTINGS.map((setting) => [setting.key, setting[field]]))

const subcategories = new Set(['Daily Notes', ...SETTINGS.map((setting) => setting.subcategory ?? 'General')])

export const settings: TextTable = {
  title: 'Settings',
  search: 'Search...',
  searchResults: 'Search Results',
  foundSettings_one: 'Found {{count}} setting matching "{{query}}"',
  foundSettings_other: 'Found {{count}} settings matching "{{query}}"',
  noSettingsFound: 'No settings found matching your search.',
  modified: 'Modified',
  restart: 'Restart',
  resetToDefault: 'Reset to default',
  export: 'Export',
  import: 'Import',
  reindexing: 'Re-indexing...',
  forceReindex: 'Force Re-index',
  returnToLaunch: 'Return to Launch Screen',
  resetAll: 'Reset All',
  joinCommunity: 'Join the community',
  resetAllTitle: 'Reset All Settings?',
  resetAllMessage: 'This will reset all settings to their default values. This cannot be undone.',
  cancel: 'Cancel',
  save: 'Save',
  saved: 'Saved',
  secretNotStored: 'The key was not stored: the system keyring is missing or locked.',
  discard: 'Discard',
  update: 'Update',
  updated: 'Updated',
  pressKeys: 'Press keys...',
  systemShortcut: 'System shortcut',
  conflictsWith: 'Conflicts with {{name}}',
  shortcutsUpdated: 'Shortcuts updated!',
  unsavedChanges_one: '{{count}} unsaved change',
  unsavedChanges_other: '{{count}} unsaved changes',
  clickToRebind: 'Click a shortcut to rebind it',
  connectingOllama: 'Connecting to Ollama...',
  noModelsFound: 'No models found.',
  pullModel: 'Pull one with',
  retry: 'Retry',
  refresh: 'Refresh',
  selectModel: 'Select a model...',
  connectedOllama: 'Connected to Ollama',
  semanticSearchFailed: 'Not available: {{reason}}',
  semanticSearchDownloading: 'Downloading the model',
  semanticSearchReady: 'Ready',
  semanticSearchReading: 'Reading notes: {{done}} of {{total}}',
  fontSystemDefault: 'System Default',
  fontLoading: 'Loading fonts...',
  fontSearch: 'Search fonts...',
  fontLoadError: 'Could not load system fonts',
  videoTutorials: 'Video tutorials coming soon',
  importFailed: 'Failed to import settings. Please check the file format.',
  options: {
    light: 'Light',
    dark: 'Dark',
    system: 'System',
    small: 'Small',
    default: 'Default',
    large: 'Large',
    root: 'Vault Root',
    inbox: 'Inbox Folder',
    current: 'Current Folder',
    newNote: 'New Note',
    append: 'Append to Existing Note',
    off: 'Off',
    suggest: 'Suggest',
    automatic: 'Automatic',
  },
  themeLocked: {
    brutalist: 'Classic uses light mode',
    nord: 'Nord uses dark mode',
    'kanagawa-lotus': 'Kanagawa Lotus uses light mode',
    dracula: 'Dracula uses dark mode',
    'solarized-dark': 'Solarized Dark uses dark mode',
    'catppuccin-mocha': 'Catppuccin Mocha uses dark mode',
  },
  accentLocked: {
    nord: 'Nord uses its own Frost accent palette',
    'kanagawa-lotus': 'Kanagawa Lotus uses its own warm accent palette',
    dracula: 'Dracula uses its own vivid accent palette',
    'solarized-dark': 'Solarized Dark uses its own balanced accent palette',
    'catppuccin-mocha': 'Catppuccin Mocha uses its own pastel accent palette',
  },
  tips: {
    quickCapture: {
      title: 'Quick Capture',
      description:
        'Press the global quick capture shortcut to write a thought down without leaving what you are doing.',
    },
    wikilinks: {
      title: 'Wikilinks',
      description: 'Type [[ in a note to link it to another one.',
    },
    dailyNotes: {
      title: 'Daily Notes',
      description: "Press Cmd/Ctrl+D to open today's note.",
    },
    askBrain: {
      title: 'Ask Brain',
      description: 'Press Cmd/Ctrl+L to ask a question about your notes.',
    },
    splitView: {
      title: 'Split View',
      description: 'Press Cmd/Ctrl+\\ to see two notes side by side.',
    },
    findInFiles: {
      title: 'Find in Files',
      description: 'Press Cmd/Ctrl+Shift+F to search the text of all files in the vault.',
    },
    lifecycle: {
      title: 'Lifecycle Buckets',
      description: 'Open Inbox, Active or Idle in the sidebar to see which notes are new, in use or resting.',
    },
    commandPalette: {
      title: 'Command Palette',
      description: 'Press Cmd/Ctrl+P to find and run any command.',
    },
  },
  categories: {
    ...Object.fromEntries(SETTINGS_CATEGORIES.map(({ id, label, description }) => [id, { label, description }])),
    tips: {
      label: 'Tips & Tricks',
      description: 'Learn how to get the most out of Yorv',
    },
  },
  subcategories: Object.fromEntries([...subcategories].map((name) => [name, name])),
  settingTitles: { ...textsOf('title'), 'privacy.telemetryEnabled': 'Anonymous Telemetry' },
  settingDescriptions: {
    ...textsOf('description'),
    'privacy.telemetryEnabled': 'Send an anonymous signal once a day that Yorv is in use.',
  },
}
