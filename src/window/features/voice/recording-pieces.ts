import { getVoicePort } from '#core/platform/index.ts'
import type { VoiceRecordingPiece } from '#shared/channels/attachments.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'

const PIECE_MS = 2000

/**
 * Hands the sound over while it is recorded: should the page or the program end, the main process makes a voice note of
 * what it has.
 */
export function createRecordingPieces(about: Omit<VoiceRecordingPiece, 'audioBytes' | 'durationMs'>) {
  let waiting: Blob[] = []
  let handedOverAt = performance.now()
  const inTurn = createSerialQueue()
  let isDiscarded = false

  /** Returns false if a piece could not be kept. */
  async function handOver(durationMs: number): Promise<boolean> {
    const piece = waiting
    if (isDiscarded || !piece.length) return true
    waiting = []
    try {
      const audioBytes = new Uint8Array(await new Blob(piece).arrayBuffer())
      const answer = await getVoicePort().keepPiece({ ...about, audioBytes, durationMs })
      if (answer.success) return true
      console.warn('[Voice] A piece of the recording was not kept:', answer.error)
    } catch (error) {
      console.warn('[Voice] A piece of the recording was not kept:', error)
    }
    // Without it the later ones would be of no use.
    waiting = [...piece, ...waiting]
    return false
  }

  const flush = (durationMs: number): Promise<boolean> => {
    handedOverAt = performance.now()
    return inTurn(() => handOver(durationMs))
  }

  return {
    add(sound: Blob, durationMs: number): void {
      waiting.push(sound)
      if (performance.now() - handedOverAt >= PIECE_MS) void flush(durationMs)
    },
    flush,
    async discard(): Promise<void> {
      isDiscarded = true
      await inTurn(() => getVoicePort().discardPieces({ recordingId: about.recordingId }))
    },
  }
}

export type RecordingPieces = ReturnType<typeof createRecordingPieces>
