import { lazy, type ComponentType } from 'react'

type View = ComponentType<{ path: string }>

/** What can fill the main area for a file of the vault. */
export interface FileView {
  id: string
  /** The first view that takes the path shows it. */
  opens(path: string): boolean
  /** Fetched when first needed. */
  load(): Promise<{ default: View }>
}

const views: (FileView & { View: View })[] = []

export const registerFileView = (view: FileView) => void views.push({ ...view, View: lazy(view.load) })
export const fileViewFor = (path: string) => views.find((view) => view.opens(path))
