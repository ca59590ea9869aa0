export { type PageServer, type PageServerOptions, startPageServer } from './server.ts'
export type { PageHandler } from './page-files.ts'
export type { OutsideHosts } from './content-policy.ts'
export {
  type AssetHandler,
  assetPathFromUrl,
  type AssetRequest,
  type AssetResponse,
  createAssetHandler,
  readAsset,
} from './assets.ts'
export { assetMimeType } from './asset-types.ts'
export { sanitizeImageFilename } from './attachment-names.ts'
