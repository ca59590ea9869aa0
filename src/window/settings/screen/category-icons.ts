import {
  Calendar,
  CircleUser,
  CloudUpload,
  FileText,
  FolderOpen,
  Inbox,
  Keyboard,
  Lightbulb,
  Link,
  Palette,
  Shield,
  SlidersHorizontal,
  Sparkles,
  Timer,
} from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'
import type { SettingCategoryId } from '#shared/settings/index.ts'

export const SETTINGS_CATEGORY_ICONS: Readonly<Record<SettingCategoryId, IconShape>> = {
  account: CircleUser,
  editor: FileText,
  appearance: Palette,
  shortcuts: Keyboard,
  dailyNotes: Calendar,
  inbox: Inbox,
  files: FolderOpen,
  ai: Sparkles,
  privacy: Shield,
  sync: CloudUpload,
  integrations: Link,
  automations: Timer,
  advanced: SlidersHorizontal,
  docs: Lightbulb,
}
