import type { FileOperationResult } from '#core/note-files/index.ts'
import { capturedText, type NoteEdit } from '#shared/notes/index.ts'
import { errorText } from '#shared/result.ts'
import { titleForContent } from './title-from-content.ts'

export interface QuickCaptureResult extends FileOperationResult {
  /** Of a new note. */
  title?: string
}

export interface ListedNote {
  path: string
  modified: number | null
}

/** The functions through which a capture reaches the vault. An operation whose function is missing returns an error. */
export interface QuickCaptureAdapter {
  listNotes?(): Promise<ListedNote[]>
  createQuickCapture?(title: string, content: string): Promise<FileOperationResult>
  appendQuickCapture?(path: string, content: string): Promise<FileOperationResult>
  getSetting?(key: 'files.quickCaptureMode' | 'privacy.storeRecentFiles'): unknown
  /** Changes a note safely, also while a window is open in which somebody writes in it. */
  rewriteNote?(path: string, edit: NoteEdit): Promise<unknown>
  createNote?(vaultPath: string, title: string, content: string): Promise<FileOperationResult>
  /** Takes over settings and vault, which may have changed since the window was hidden. */
  refresh?(): Promise<string | null>
}

export interface QuickCapturePanelState {
  notes: ListedNote[]
  mode: 'new' | 'append'
  storeRecentFiles: boolean
}

const refuse = (error: string): QuickCaptureResult => ({ success: false, error })
const EMPTY = refuse('Content is empty')

export const quickCaptureNotes = {
  listNotes: async (adapter: QuickCaptureAdapter): Promise<ListedNote[]> => (await adapter.listNotes?.()) ?? [],

  async loadPanelState(adapter: QuickCaptureAdapter): Promise<QuickCapturePanelState> {
    return {
      notes: await quickCaptureNotes.listNotes(adapter),
      mode: adapter.getSetting?.('files.quickCaptureMode') === 'append' ? 'append' : 'new',
      storeRecentFiles: adapter.getSetting?.('privacy.storeRecentFiles') !== false,
    }
  },

  async createStandalone(
    { createQuickCapture }: QuickCaptureAdapter,
    content: string,
    now?: Date,
  ): Promise<QuickCaptureResult> {
    if (!content.trim()) return EMPTY
    if (!createQuickCapture) return refuse('Quick capture unavailable')
    const title = titleForContent(content, now)
    return { ...(await createQuickCapture(title, content)), title }
  },

  async appendPlain(
    { appendQuickCapture }: QuickCaptureAdapter,
    path: string,
    content: string,
  ): Promise<QuickCaptureResult> {
    if (!content.trim()) return EMPTY
    return appendQuickCapture ? appendQuickCapture(path, content) : refuse('Quick capture unavailable')
  },

  async createNote(
    { createNote }: QuickCaptureAdapter,
    vaultPath: string | null,
    content: string,
    now?: Date,
  ): Promise<QuickCaptureResult> {
    if (!content.trim()) return EMPTY
    if (!vaultPath) return refuse('No vault selected')
    if (!createNote) return refuse('Note creation unavailable')
    const title = titleForContent(content, now)
    return { ...(await createNote(vaultPath, title, content)), title }
  },

  async appendTimestamped(
    { rewriteNote }: QuickCaptureAdapter,
    path: string,
    content: string,
    now = new Date(),
  ): Promise<QuickCaptureResult> {
    if (!content.trim()) return EMPTY
    if (!rewriteNote) return refuse('Note update unavailable')
    try {
      await rewriteNote(path, (text) => text + capturedText(content, now))
      return { success: true }
    } catch (error) {
      console.error('[QuickCapture] Append error:', error)
      return refuse(errorText(error))
    }
  },
}
