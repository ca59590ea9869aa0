import { errorText } from '#shared/result.ts'
import { deriveArgon2 } from '#shared/sync/argon2.ts'

export type Argon2Request = Parameters<typeof deriveArgon2>
export type Argon2Answer = { key: Uint8Array } | { error: string }

self.onmessage = async ({ data }: MessageEvent<Argon2Request>) => {
  const answer: Argon2Answer = await deriveArgon2(...data).then(
    (key) => ({ key }),
    (error) => ({ error: errorText(error) }),
  )
  self.postMessage(answer)
}
