export { CREATE_TILES, type CreateTile } from './create-tiles.ts'
export { newItemActions } from './new-item-actions.ts'
