export { type PageServer, startPageServer } from './server.ts'
export type { PageHandler } from './page-files.ts'

export { createAssetHandler, findAsset, readAsset } from './assets.ts'
export { assetMimeType } from './asset-types.ts'
