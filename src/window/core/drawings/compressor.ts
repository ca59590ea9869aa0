import type { Compressor } from './drawing-markdown.ts'
import type { CompressionAnswer, CompressionRequest } from './compression-worker.ts'

/** Quicker here than on the way to the worker and back. */
const SHORT = 4000

interface Waiting {
  resolve(result: string | null): void
  reject(error: Error): void
}

const waiting = new Map<number, Waiting>()
let worker: Worker | undefined
let lastId = 0

function startWorker(): Worker {
  const started = new Worker(new URL('./compression-worker.ts', import.meta.url), { type: 'module' })
  started.onmessage = ({ data }: MessageEvent<CompressionAnswer>) => {
    const request = waiting.get(data.id)
    waiting.delete(data.id)
    if ('error' in data) request?.reject(new Error(data.error))
    else request?.resolve(data.result)
  }
  started.onerror = ({ message }) => {
    for (const { reject } of waiting.values()) reject(new Error(message || 'The worker failed.'))
    waiting.clear()
    started.terminate()
    worker = undefined
  }
  return started
}

async function run(operation: CompressionRequest['operation'], text: string): Promise<string | null> {
  if (text.length < SHORT || typeof Worker === 'undefined') {
    const { default: lzString } = await import('lz-string')
    return lzString[operation](text)
  }
  worker ??= startWorker()
  const id = ++lastId
  worker.postMessage({ id, operation, text } satisfies CompressionRequest)
  return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
}

/** Large drawings take seconds, so they are compressed in a worker. */
export const drawingCompressor: Compressor = {
  compressToBase64: async (text) => (await run('compressToBase64', text))!,
  decompressFromBase64: (payload) => run('decompressFromBase64', payload),
}
