import type { CryptoPrimitives } from '#shared/sync/index.ts'
import type { Argon2Answer, Argon2Request } from './argon2-worker.ts'

const startWorker = () => new Worker(new URL('./argon2-worker.ts', import.meta.url), { type: 'module' })

/** Typing goes on meanwhile. A worker for each key takes password and key from memory as it ends. */
export const argon2id: CryptoPrimitives['argon2id'] = async (...request: Argon2Request) => {
  if (typeof Worker === 'undefined') return (await import('#shared/sync/argon2.ts')).deriveArgon2(...request)
  const worker = startWorker()
  try {
    const answer = await new Promise<Argon2Answer>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Argon2Answer>) => resolve(data)
      worker.onerror = ({ message }) => reject(new Error(message || 'The worker failed.'))
      worker.postMessage(request)
    })
    if ('error' in answer) throw new Error(answer.error)
    return answer.key
  } finally {
    worker.terminate()
  }
}
