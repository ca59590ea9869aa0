import {
  Archive,
  BookOpen,
  BriefcaseBusiness,
  Calendar,
  CircleDollarSign,
  Code,
  Folder,
  FolderOpen,
  GraduationCap,
  Heart,
  House,
  Lightbulb,
  ListChecks,
  Lock,
  Palette,
  Rocket,
  Star,
  Target,
  Users,
  Wrench,
} from 'lucide-react'
import type { TextStorage } from '#core/platform/index.ts'
import type { IconShape } from '#core/ui/index.ts'
import { forwardSlashPath, isAtOrBelow, pathAfterMove } from '#shared/paths/index.ts'

export interface FolderIcon {
  id: string
  label: string
  group: 'Core' | 'Work' | 'Personal'
  color: string
  Icon: IconShape
  /** The icon of an expanded folder. */
  OpenIcon?: IconShape
}

const icon = (
  id: string,
  label: string,
  group: FolderIcon['group'],
  color: string,
  Icon: IconShape,
  OpenIcon?: IconShape,
): FolderIcon => ({
  id,
  label,
  group,
  color,
  Icon,
  OpenIcon,
})

/** The first icon is the default. */
export const FOLDER_ICONS: readonly [FolderIcon, ...FolderIcon[]] = [
  icon('folder', 'Folder', 'Core', '#f59e0b', Folder, FolderOpen),
  icon('archive', 'Archive', 'Core', '#a1a1aa', Archive),
  icon('star', 'Important', 'Core', '#facc15', Star),
  icon('private', 'Private', 'Core', '#cbd5e1', Lock),
  icon('briefcase', 'Work', 'Work', '#38bdf8', BriefcaseBusiness),
  icon('target', 'Goals', 'Work', '#f87171', Target),
  icon('tasks', 'Tasks', 'Work', '#34d399', ListChecks),
  icon('calendar', 'Calendar', 'Work', '#a78bfa', Calendar),
  icon('code', 'Code', 'Work', '#22d3ee', Code),
  icon('finance', 'Finance', 'Work', '#a3e635', CircleDollarSign),
  icon('people', 'People', 'Work', '#fb923c', Users),
  icon('tools', 'Tools', 'Work', '#d4d4d4', Wrench),
  icon('book', 'Reading', 'Personal', '#818cf8', BookOpen),
  icon('learning', 'Learning', 'Personal', '#e879f9', GraduationCap),
  icon('idea', 'Ideas', 'Personal', '#fcd34d', Lightbulb),
  icon('creative', 'Creative', 'Personal', '#f472b6', Palette),
  icon('heart', 'Personal', 'Personal', '#fb7185', Heart),
  icon('home', 'Home', 'Personal', '#2dd4bf', House),
  icon('rocket', 'Launch', 'Personal', '#c084fc', Rocket),
]

/** Icon ids by folder path. Folders that are missing here have the default icon. */
export type FolderIconMap = ReadonlyMap<string, string>

const KEY = 'yorv.folder-icons.v1'
const iconsById = new Map(FOLDER_ICONS.map((entry) => [entry.id, entry]))

export function readFolderIcons(storage: TextStorage): FolderIconMap {
  try {
    const stored: unknown = JSON.parse(storage.get(KEY) ?? '{}')
    if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return new Map()
    const known = Object.entries(stored).filter(([, id]) => iconsById.has(id))
    return new Map(known.map(([path, id]) => [forwardSlashPath(path), id]))
  } catch {
    return new Map()
  }
}

/** Returns false if the icons could not be stored. */
export const writeFolderIcons = (storage: TextStorage, icons: FolderIconMap) =>
  storage.set(KEY, JSON.stringify(Object.fromEntries(icons)))

export function setFolderIcon(icons: FolderIconMap, folder: string, id: string): FolderIconMap {
  const next = new Map(icons)
  if (id === FOLDER_ICONS[0].id) next.delete(forwardSlashPath(folder))
  else next.set(forwardSlashPath(folder), id)
  return next
}

/** Returns the same map if no folder in it was moved. */
export function renameFolderIcons(icons: FolderIconMap, oldPath: string, newPath: string): FolderIconMap {
  if (![...icons.keys()].some((path) => isAtOrBelow(path, oldPath))) return icons
  return new Map([...icons].map(([path, id]) => [pathAfterMove(path, oldPath, newPath), id]))
}

export function folderIconFor(id: string | undefined, expanded: boolean): FolderIcon {
  const entry = iconsById.get(id ?? '') ?? FOLDER_ICONS[0]
  return expanded && entry.OpenIcon ? { ...entry, Icon: entry.OpenIcon } : entry
}
