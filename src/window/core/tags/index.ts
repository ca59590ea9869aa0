export { ConfirmAutoTagService } from './confirm-auto-tag-service.ts'
export { tagModel, type AutoTagCount, type ManualTagCount, type TagCount } from './tag-model.ts'
export { tagService } from './tag-service.ts'
export {
  createTagsController,
  type TagsController,
  type TagsControllerOptions,
  type TagsState,
} from './tags-controller.ts'
export { tagsController } from './window-tags-controller.ts'
