export { newItemActions } from './new-item-actions.ts'
