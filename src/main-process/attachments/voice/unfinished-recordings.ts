import { existsSync } from 'node:fs'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { VoiceRecordingPiece } from '#shared/channels/attachments.ts'
import { pathAfterMove } from '#shared/paths/index.ts'
import type { Page } from '../../channels/index.ts'
import { dataFiles } from '../../vault/files/index.ts'
import { voiceRecordingPieceSchema } from './input-schemas.ts'

const SOUND = '.sound'
const ABOUT = '.recording'

type About = Omit<VoiceRecordingPiece, 'audioBytes'>

/**
 * Recordings that are not in their vault yet. Their sound is in the program's own folder every few seconds, since the
 * vault's disk may fail or be away, and a crash must lose no more than that.
 */
export function createUnfinishedRecordings(folder: string) {
  /** The pages that still have a recording, and will save it. */
  const recorders = new Map<string, Page>()
  const soundOf = (id: string) => join(folder, id + SOUND)
  const aboutOf = (id: string) => join(folder, id + ABOUT)
  const describe = (about: About) =>
    dataFiles.writeFileBytes(aboutOf(about.recordingId), Buffer.from(JSON.stringify(about)))

  async function list(): Promise<About[]> {
    if (!existsSync(folder)) return []
    const found: About[] = []
    for (const name of await readdir(folder)) {
      if (!name.endsWith(ABOUT)) continue
      try {
        found.push(JSON.parse(await readFile(join(folder, name), 'utf8')) as About)
      } catch (error) {
        console.error('[Voice] Could not read an interrupted recording:', name, error)
      }
    }
    return found
  }

  return {
    async keepPiece(page: Page, { audioBytes, ...about }: VoiceRecordingPiece): Promise<void> {
      recorders.set(about.recordingId, page)
      await dataFiles.appendBytes(soundOf(about.recordingId), audioBytes)
      await describe(about)
    },

    /** Takes over a whole recording, which the page then forgets. */
    async keep({ audioBytes, ...about }: VoiceRecordingPiece): Promise<void> {
      await dataFiles.writeFileBytes(soundOf(about.recordingId), audioBytes)
      await describe(about)
      recorders.delete(about.recordingId)
    },

    async remove(id: string): Promise<void> {
      recorders.delete(id)
      await rm(aboutOf(id), { force: true })
      await rm(soundOf(id), { force: true })
    },

    /** Returns the vault's recordings that no page will save. */
    async listAbandoned(vaultPath: string): Promise<VoiceRecordingPiece[]> {
      const found: VoiceRecordingPiece[] = []
      for (const about of await list()) {
        const { recordingId: id } = about
        if (about.vaultPath !== vaultPath || recorders.get(id)?.alive) continue
        try {
          found.push(voiceRecordingPieceSchema.parse({ ...about, audioBytes: await readFile(soundOf(id)) }))
        } catch (error) {
          console.error('[Voice] Could not read an interrupted recording:', id, error)
        }
      }
      return found
    },

    /** Called when the vault's folder was moved. */
    async followVault(from: string, to: string): Promise<void> {
      for (const about of await list()) {
        const vaultPath = pathAfterMove(about.vaultPath, from, to)
        if (vaultPath !== about.vaultPath) await describe({ ...about, vaultPath })
      }
    },
  }
}

export type UnfinishedRecordings = ReturnType<typeof createUnfinishedRecordings>
