import { AttachmentCodec, FileCodec, RecordCodec } from '../codecs/index.ts'
import type { WorkContext, RuntimeScope } from './runtime-scope.ts'

/** Seals and opens everything of one connected folder, until it is disposed. */
export interface ItemCodecs {
  codec: FileCodec
  attachmentCodec: AttachmentCodec
  recordCodec: RecordCodec
  dispose(): void
}

export function createCodecs(scope: RuntimeScope, context: WorkContext): ItemCodecs {
  const { limits } = scope.platform
  return scope.withVaultKey(context, (vaultKey) => {
    const codec = new FileCodec(vaultKey, limits)
    const attachmentCodec = new AttachmentCodec(vaultKey, limits)
    const recordCodec = new RecordCodec(vaultKey, limits)
    return {
      codec,
      attachmentCodec,
      recordCodec,
      dispose: () => [codec, attachmentCodec, recordCodec].forEach((each) => each.dispose()),
    }
  })
}
