export type PlatformKind = 'desktop' | 'mobile'

type SettingType = 'font' | 'number' | 'boolean' | 'select' | 'string' | 'keybinding' | 'color'

export interface SettingOption {
  value: string
  label: string
}

export interface SettingDefinition {
  /** Area first: "editor.fontSize". Also the key in the settings file. */
  key: string
  type: SettingType
  default: boolean | number | string
  /** The default of the phone shell, where it differs. */
  mobileDefault?: boolean | number | string
  /** English; the settings screens look titles and descriptions up in the translation tables first. */
  title: string
  description: string
  category: SettingCategoryId
  subcategory?: string
  /** Both limits are included. */
  min?: number
  max?: number
  /** Moves the number editor; other values are valid all the same. */
  step?: number
  options?: readonly SettingOption[]
  placeholder?: string
  /** Without a row in the settings: other screens write it. */
  hidden?: boolean
  /** The platforms on which the row is shown. By default, all of them. */
  platforms?: readonly PlatformKind[]
  requiresRestart?: boolean
}

export interface SettingCategory {
  id: string
  label: string
  /** Name of the picture in the icon set. */
  icon: string
  description: string
  platforms?: readonly PlatformKind[]
}

/** In display order. */
export const SETTINGS_CATEGORIES = [
  {
    id: 'account',
    label: 'Account',
    icon: 'CircleUser',
    description: 'Sign in, sign up, and manage your account',
  },
  { id: 'editor', label: 'Editor', icon: 'FileText', description: 'Configure the markdown editor' },
  { id: 'appearance', label: 'Appearance', icon: 'Palette', description: 'Customize colors and themes' },
  {
    id: 'shortcuts',
    label: 'Keyboard Shortcuts',
    icon: 'Keyboard',
    description: 'View and customize keyboard shortcuts',
    platforms: ['desktop'],
  },
  { id: 'dailyNotes', label: 'Daily Notes', icon: 'Calendar', description: 'Configure daily notes behavior' },
  {
    id: 'inbox',
    label: 'Inbox',
    icon: 'Inbox',
    description: 'Configure capture and Inbox behavior',
    platforms: ['desktop'],
  },
  { id: 'files', label: 'Files & Links', icon: 'FolderOpen', description: 'File handling and linking behavior' },
  { id: 'ai', label: 'AI & Intelligence', icon: 'Sparkles', description: 'Configure AI features' },
  { id: 'privacy', label: 'Privacy & Data', icon: 'Shield', description: 'Privacy and data settings' },
  { id: 'sync', label: 'Sync', icon: 'CloudUpload', description: 'End-to-end encrypted sync across devices' },
  {
    id: 'integrations',
    label: 'Integrations',
    icon: 'Link',
    description: 'Connect Yorv to the tools you already use',
  },
  {
    id: 'automations',
    label: 'Automations',
    icon: 'Timer',
    description: 'Scheduled tasks and automations',
    platforms: ['desktop'],
  },
  { id: 'advanced', label: 'Advanced', icon: 'SlidersHorizontal', description: 'Advanced configuration options' },
  { id: 'docs', label: 'Documentation', icon: 'Lightbulb', description: 'Learn how to get the most out of Yorv' },
] as const satisfies readonly SettingCategory[]

export type SettingCategoryId = (typeof SETTINGS_CATEGORIES)[number]['id']
