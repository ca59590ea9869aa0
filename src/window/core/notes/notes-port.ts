import type { AppBridge } from '#shared/channels/index.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import type { ScannedEntry } from '../note-files/note-records.ts'
import { copyToClipboard } from '../platform/clipboard.ts'

type Scan = ScannedEntry & { created: Date; modified: Date }

export interface NotesPort {
  scanVault(vaultPath: string): Promise<Scan[]>
  /** Null when the platform has no way of its own to delete. */
  deleteFile(path: string): Promise<boolean | null>
  shareNote(title: string, text: string): Promise<boolean>
  onOpenNoteRequest: AppBridge['onOpenNoteRequest']
  isAvailable(): boolean
}

export const getNotesPort = (): NotesPort =>
  getPlatformPort<NotesPort>('notes') ?? {
    scanVault: async (vaultPath) => (await findAppBridge()?.scanVault?.(vaultPath)) ?? [],
    async deleteFile(path) {
      const answer = await findAppBridge()?.deleteFile?.(path)
      if (answer?.error) console.error('[notesController] delete failed:', answer.error)
      return answer?.success ?? null
    },
    shareNote: (_title, text) => copyToClipboard(text),
    onOpenNoteRequest: (callback) => findAppBridge()?.onOpenNoteRequest?.(callback) ?? (() => {}),
    isAvailable: () => findAppBridge() !== undefined,
  }
