export { type PageServer, type PageServerOptions, startPageServer } from './server.ts'
export type { PageHandler } from './page-files.ts'
export type { OutsideHosts } from './content-policy.ts'
export {
  type AssetHandler,
  type AssetRequest,
  type AssetResponse,
  createAssetHandler,
  findAsset,
  readAsset,
} from './assets.ts'
export { assetMimeType } from './asset-types.ts'
export { sanitizeImageFilename } from './attachment-names.ts'
