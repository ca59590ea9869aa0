import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { relative } from 'node:path'
import type { SavedVoiceNote, VoiceRecordingSaveRequest } from '#shared/channels/attachments.ts'
import { linkForeignEmbeds, withoutFrontMatter } from '#shared/markdown/index.ts'
import { readVoiceNoteMeta } from '#shared/notes/index.ts'
import { forwardSlashPath, noteBaseName, pathBaseName, takeFreeName } from '#shared/paths/index.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { createProtectedCheck } from '../../ai/protected-notes.ts'
import { getTransactionScope, type IndexDatabase } from '../../database/index.ts'
import { assertVaultThere, realPaths, type FileApi } from '../../vault/files/index.ts'
import { isPathInside } from '../../vault/is-path-inside.ts'
import { rewriteNote, writeNoteText } from '../../vault/note-texts/index.ts'
import type { Context } from '../context.ts'
import {
  audioMimeForPath,
  formatDurationLabel,
  hasTranscript,
  nameVoiceNote,
  normalizeVoiceFolder,
  replaceVoiceTranscript,
  writeVoiceNote,
} from './voice-note.ts'

/** Holds what is needed to finish a save after a crash. */
const voiceRecoveryFolder = (vault: string) => `${forwardSlashPath(vault)}/.yorv/voice-recovery`

/** The data that is needed to finish a save after a crash. */
export interface VoiceSaveJournal {
  version: 1
  metadata: {
    notePath: string
    noteTitle: string
    noteContent: string
    createdAt: number
    audioFileName: string
    audioFilePath: string
    recording: {
      id: string
      note_path: string
      file_path: string
      duration_ms: number
      mime_type: string
      recorded_at: number
      device_id: string | null
    }
  }
}

type Metadata = VoiceSaveJournal['metadata']

const isText = (value: unknown): value is string => typeof value === 'string'

function isVoiceSaveJournal(value: unknown): value is VoiceSaveJournal {
  const { version, metadata } = (value ?? {}) as Partial<VoiceSaveJournal>
  const { notePath, noteTitle, noteContent, audioFileName, audioFilePath, createdAt, recording } =
    metadata ?? ({} as Metadata)
  return (
    version === 1 &&
    [notePath, noteTitle, noteContent, audioFileName, audioFilePath, recording?.id, recording?.mime_type].every(
      isText,
    ) &&
    notePath.endsWith('.md') &&
    [createdAt, recording?.duration_ms].every(Number.isFinite)
  )
}

/** A stable id, so that a voice note taken in twice is still one recording. */
function recoveredRecordingId(notePath: string, audioPath: string): string {
  let hash = 2166136261
  for (const character of `${notePath}\n${audioPath}`) {
    hash = Math.imul(hash ^ character.charCodeAt(0), 16777619)
  }
  return `voice-recovered-${(hash >>> 0).toString(16).padStart(8, '0')}`
}

export interface VoiceNotesOptions
  extends Pick<Context, 'getVaultPath' | 'assertInsideVault'>, Partial<{ makeId(): string }> {
  index: Pick<
    IndexDatabase,
    | 'getDb'
    | 'getNote'
    | 'upsertNote'
    | 'touchNoteModified'
    | 'addAttachment'
    | 'getAttachmentsForNote'
    | 'getAudioRecording'
    | 'getAudioRecordingsForNote'
    | 'insertAudioRecording'
    | 'deleteAudioRecording'
    | 'updateTranscriptStatus'
  >
  files: FileApi
  attachmentsDir(vault?: string): string
  indexNoteContent(path: string, title: string): void
}

/** Keeps a recording's three parts in agreement: the audio file, its note and its row in the index. */
export function createVoiceNotes(options: VoiceNotesOptions) {
  const { index, files, attachmentsDir, getVaultPath, assertInsideVault, makeId = randomUUID } = options
  const connection = index.getDb()
  const inTurn = <Result>(work: () => Result) =>
    getTransactionScope(connection).step(() => connection.transaction(work)())
  const openVault = () => {
    const vault = getVaultPath()
    return vault && forwardSlashPath(vault)
  }
  /** Saves and recoveries run one after the other. A recovery during a save would finish this save a second time. */
  const oneByOne = createSerialQueue()

  function addAudioAttachment(notePath: string, name: string, path: string, size: number) {
    if (index.getAttachmentsForNote(notePath).some(({ file_path }) => file_path === path)) return
    index.addAttachment(notePath, name, path, 'audio', size)
  }

  /** Returns false if the user has opened another vault meanwhile: `recover` does this once the note's one is back. */
  async function commitVoiceNoteRecords(vault: string, metadata: Metadata): Promise<boolean> {
    const { notePath, noteTitle, createdAt, audioFileName, audioFilePath, recording } = metadata
    const size = statSync(audioFilePath).size
    const isCommitted = await inTurn(() => {
      if (openVault() !== vault) return false
      if (!index.getNote(notePath)) {
        index.upsertNote({
          path: notePath,
          title: noteTitle,
          created: createdAt,
          modified: createdAt,
          quick_capture: 1,
          // The note stays in the inbox until the user has handled it, although the transcript changes the note, too.
          lifecycle_override: 'inbox',
        })
      }
      addAudioAttachment(notePath, audioFileName, audioFilePath, size)
      // The watcher may have been quicker and taken the new note for one from another device.
      for (const { id, file_path } of index.getAudioRecordingsForNote(notePath)) {
        if (id !== recording.id && file_path === audioFilePath) index.deleteAudioRecording(id)
      }
      if (!index.getAudioRecording(recording.id)) index.insertAudioRecording({ ...recording, size_bytes: size })
      return true
    })
    if (isCommitted) options.indexNoteContent(notePath, noteTitle)
    return isCommitted
  }

  function describe(vault: string, recordingId: string, request: VoiceRecordingSaveRequest): Metadata {
    const { mimeType, recordedAt, deviceId = 'desktop' } = request
    const folder = `${vault}/${normalizeVoiceFolder(request.destinationFolder)}`
    const durationMs = Math.round(request.durationMs)
    const names = nameVoiceNote(recordedAt, mimeType, makeId().slice(0, 8))
    const audioFilePath = `${forwardSlashPath(attachmentsDir(vault))}/audio/${names.audio}`
    assertInsideVault(audioFilePath, vault)
    assertInsideVault(folder, vault)
    const notePath = `${folder}/${names.note}.md`
    const audio = relative(vault, audioFilePath).replaceAll('\\', '/')
    return {
      notePath,
      noteTitle: names.title,
      noteContent: writeVoiceNote({ title: names.title, audio, recordedAt, durationMs }),
      createdAt: Date.now(),
      audioFileName: names.audio,
      audioFilePath,
      recording: {
        id: recordingId,
        note_path: notePath,
        file_path: audioFilePath,
        duration_ms: durationMs,
        mime_type: mimeType,
        recorded_at: recordedAt,
        device_id: deviceId,
      },
    }
  }

  const writeJournal = (path: string, metadata: Metadata) =>
    files.writeFile(path, JSON.stringify({ version: 1, metadata } satisfies VoiceSaveJournal))

  /**
   * Creates the note under the first free name, unless an earlier try has done so: then it stays as it is. Notes for a
   * protected folder go to the vault's root: the folder may be locked, and would hide that the sound stays readable.
   */
  function createNote(vault: string, journal: string, metadata: Metadata): Promise<Metadata> {
    const { noteContent, recording } = metadata
    const isProtected = createProtectedCheck(vault).isInProtectedFolder(metadata.notePath)
    const notePath = isProtected ? `${vault}/${pathBaseName(metadata.notePath)}` : metadata.notePath
    const audio = readVoiceNoteMeta(noteContent)?.audioPath
    return takeFreeName(
      notePath,
      (count) => notePath.replace(/\.md$/, ` (${count}).md`),
      async (path) => {
        const named = { ...metadata, notePath: path, recording: { ...recording, note_path: path } }
        if (path !== metadata.notePath) await writeJournal(journal, named)
        const answer = await writeNoteText(path, noteContent, { expected: null })
        if ('version' in answer) return named
        return answer.current && readVoiceNoteMeta(answer.current.text)?.audioPath === audio ? named : null
      },
    )
  }

  /**
   * Notes and journals may have come with somebody else's vault. Through its links, any file could be sent to a service
   * as a recording, and a note written anywhere.
   */
  async function leadsOut(vault: string, path: string): Promise<boolean> {
    const [folder, place] = await realPaths([vault, path])
    return !isPathInside(place![1], folder![1])
  }

  async function readJournal(vault: string, path: string): Promise<Metadata | null> {
    const journal: unknown = JSON.parse(await files.readFile(path))
    if (!isVoiceSaveJournal(journal)) return null
    const { metadata } = journal
    assertInsideVault(metadata.audioFilePath, vault)
    assertInsideVault(metadata.notePath, vault)
    if (await leadsOut(vault, metadata.audioFilePath)) return null
    if (!(await leadsOut(vault, metadata.notePath))) return metadata
    const notePath = `${vault}/${pathBaseName(metadata.notePath)}`
    return { ...metadata, notePath, recording: { ...metadata.recording, note_path: notePath } }
  }

  async function save(request: VoiceRecordingSaveRequest): Promise<{ success: true } & SavedVoiceNote> {
    const vault = forwardSlashPath(request.vaultPath)
    // Its disk may have been taken out, or its folder renamed.
    assertVaultThere(vault)
    const recordingId = request.recordingId ?? makeId()
    const answer = (notePath: string, audioFilePath: string) => {
      const durationLabel = formatDurationLabel(request.durationMs)
      return { success: true, notePath, audioFilePath, recordingId, durationLabel } as const
    }
    const known = index.getAudioRecording(recordingId)
    if (known) return answer(known.note_path, known.file_path)

    const journal = `${voiceRecoveryFolder(vault)}/${recordingId}.json`
    const begun = existsSync(journal) ? await readJournal(vault, journal) : null
    let metadata = begun ?? describe(vault, recordingId, request)
    const { audioFilePath } = metadata
    try {
      // An earlier try may have come this far.
      if (!begun || !existsSync(audioFilePath)) {
        await writeJournal(journal, metadata)
        await files.writeFileBytes(audioFilePath, request.audioBytes)
      }
      metadata = await createNote(vault, journal, metadata)
    } catch (error) {
      // The next try may go to another folder; until then the caller has the recording.
      await Promise.allSettled([files.deleteFile(journal), files.deleteFile(audioFilePath)])
      throw error
    }
    if (await commitVoiceNoteRecords(vault, metadata))
      await files.deleteFile(journal).catch((error) => {
        console.warn('[Voice] Voice save committed but recovery journal cleanup failed:', error)
      })
    return answer(metadata.notePath, audioFilePath)
  }

  /** True when the save was finished. */
  async function replay(vault: string, path: string): Promise<boolean> {
    const metadata = await readJournal(vault, path)
    if (!metadata || !existsSync(metadata.audioFilePath)) return false
    if (!(await commitVoiceNoteRecords(vault, await createNote(vault, path, metadata)))) return false
    await files.deleteFile(path)
    return true
  }

  async function recover(): Promise<number> {
    const vault = openVault()
    if (!vault) return 0
    const folder = voiceRecoveryFolder(vault)
    await realPaths([folder])
    if (!existsSync(folder)) return 0
    assertInsideVault(folder, vault)
    let count = 0
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!entry.isFile() || !entry.name.endsWith('.json')) continue
      const path = `${folder}/${entry.name}`
      try {
        if (await replay(vault, path)) count++
      } catch (error) {
        console.error('[Voice] Could not recover pending voice save:', path, error)
      }
    }
    return count
  }

  return {
    save: (request: VoiceRecordingSaveRequest) => oneByOne(() => save(request)),
    /** Finishes saves that a crash has interrupted, and returns how many there were. */
    recover: () => oneByOne(recover),

    /** Gives a voice note that came without its recording row, as from another device, a row of its own. */
    async adopt(notePath: string): Promise<boolean> {
      assertInsideVault(notePath)
      const vault = getVaultPath()
      if (!vault || index.getAudioRecordingsForNote(notePath).length > 0) return false
      const text = await files.readFile(notePath)
      const meta = readVoiceNoteMeta(text)
      if (!meta) return false
      const audio = `${forwardSlashPath(vault)}/${meta.audioPath.replace(/^\/+/, '')}`
      assertInsideVault(audio)
      const status = statSync(audio, { throwIfNoEntry: false })
      if (!status?.isFile() || (await leadsOut(vault, audio))) return false
      const id = recoveredRecordingId(notePath, audio)
      return inTurn(() => {
        if (index.getAudioRecordingsForNote(notePath).length > 0) return false
        addAudioAttachment(notePath, pathBaseName(audio), audio, status.size)
        if (index.getAudioRecording(id)) return true
        index.insertAudioRecording({
          id,
          note_path: notePath,
          file_path: audio,
          duration_ms: meta.durationMs,
          size_bytes: status.size,
          mime_type: audioMimeForPath(audio),
          recorded_at: meta.recordedAt || Math.round(status.birthtimeMs),
          device_id: 'synced',
        })
        if (hasTranscript(text, withoutFrontMatter(text))) index.updateTranscriptStatus(id, 'complete', 'recovered')
        return true
      })
    },

    async applyTranscript(recordingId: string, transcript: string, provider: string) {
      const recording = index.getAudioRecording(recordingId)
      if (!recording) return { success: false, error: 'Recording not found' } as const
      const notePath = recording.note_path
      assertInsideVault(notePath)
      const words = await linkForeignEmbeds(transcript)
      await rewriteNote(notePath, (text) => replaceVoiceTranscript(text, recordingId, words))
      const finished = await inTurn(() => {
        index.touchNoteModified(notePath)
        if (!index.getAudioRecording(recordingId)) return false
        index.updateTranscriptStatus(recordingId, 'complete', provider)
        return true
      })
      options.indexNoteContent(notePath, index.getNote(notePath)?.title ?? noteBaseName(notePath))
      return finished
        ? ({ success: true } as const)
        : ({ success: false, error: 'Recording disappeared before transcript completion.' } as const)
    },
  }
}
