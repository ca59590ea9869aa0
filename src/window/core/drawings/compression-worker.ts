import lzString from 'lz-string'
import { errorText } from '#shared/result.ts'

export interface CompressionRequest {
  id: number
  operation: 'compressToBase64' | 'decompressFromBase64'
  text: string
}
export type CompressionAnswer = { id: number; result: string | null } | { id: number; error: string }

self.onmessage = ({ data: { id, operation, text } }: MessageEvent<CompressionRequest>) => {
  let answer: CompressionAnswer
  try {
    answer = { id, result: lzString[operation](text) }
  } catch (error) {
    answer = { id, error: errorText(error) }
  }
  self.postMessage(answer)
}
