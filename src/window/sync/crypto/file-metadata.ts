import { createFileMetadataCodec } from '#shared/sync/file-metadata.ts'
import { syncCrypto } from './sync-crypto.ts'

export const { decryptFileMetadata, encryptFileMetadata } = createFileMetadataCodec(syncCrypto)
