import { existsSync } from 'node:fs'
import { appendFile, readdir } from 'node:fs/promises'
import type { VoiceRecordingPiece } from '#shared/channels/attachments.ts'
import type { Page } from '../../channels/index.ts'
import { assertVaultThere, type FileApi } from '../../vault/files/index.ts'
import { voiceRecordingPieceSchema } from './input-schemas.ts'

const SOUND = '.sound'
const ABOUT = '.recording'

interface Given {
  files: Pick<FileApi, 'mkdir' | 'readFile' | 'readFileBytes' | 'writeFile' | 'deleteFile'>
  /** Where the recordings of this vault are. */
  folderIn(vault: string): string
}

/** Recordings that go on. Their sound is on the disk every few seconds, so that a crash loses no more than that. */
export function createUnfinishedRecordings({ files, folderIn }: Given) {
  /** The pages that still record. */
  const recorders = new Map<string, Page>()

  async function remove(id: string, vault: string): Promise<void> {
    recorders.delete(id)
    for (const suffix of [ABOUT, SOUND]) {
      const path = `${folderIn(vault)}/${id}${suffix}`
      if (existsSync(path)) await files.deleteFile(path)
    }
  }

  return {
    remove,

    async keepPiece(page: Page, { audioBytes, ...about }: VoiceRecordingPiece): Promise<void> {
      // A new folder in the place of a missing vault would hide the recording.
      assertVaultThere(about.vaultPath)
      const place = folderIn(about.vaultPath)
      const path = `${place}/${about.recordingId}`
      recorders.set(about.recordingId, page)
      await files.mkdir(place)
      await appendFile(path + SOUND, audioBytes)
      await files.writeFile(path + ABOUT, JSON.stringify(about))
    },

    /** Returns the recordings whose page has closed. */
    async listAbandoned(vaultPath: string): Promise<VoiceRecordingPiece[]> {
      const place = folderIn(vaultPath)
      if (!existsSync(place)) return []
      const found: VoiceRecordingPiece[] = []
      for (const name of await readdir(place)) {
        const id = name.slice(0, -ABOUT.length)
        if (!name.endsWith(ABOUT) || recorders.get(id)?.alive) continue
        try {
          const about = JSON.parse(await files.readFile(`${place}/${name}`))
          const audioBytes = await files.readFileBytes(`${place}/${id}${SOUND}`)
          found.push(voiceRecordingPieceSchema.parse({ ...about, recordingId: id, vaultPath, audioBytes }))
        } catch (error) {
          console.error('[Voice] Could not read an interrupted recording:', name, error)
        }
      }
      return found
    },
  }
}
