import type { ComponentType } from 'react'
import type { PaneId } from '../workspace/tab-list.ts'
import { fetched } from './fetched.ts'

/** The pane that a file is shown in. */
export interface FileViewProps {
  path: string
  paneId: PaneId
  isFocused: boolean
  /** Only one pane has room for what stands beside the text. */
  showPanels: boolean
}

type View = ComponentType<FileViewProps>

/** What can fill the main area for a file of the vault. */
export interface FileView {
  id: string
  /** The first view that takes the path shows it. */
  opens(path: string): boolean
  /** It draws the line above the text itself. */
  hasHead?: boolean
  /** Fetched when first needed. */
  load(): Promise<{ default: View }>
}

const views: (FileView & { View: View })[] = []

export function registerFileView(view: FileView): void {
  const { Screen, load } = fetched(view.load)
  views.push({ ...view, load, View: Screen })
}
export const fileViewFor = (path: string) => views.find((view) => view.opens(path))
