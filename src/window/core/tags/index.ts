export { ConfirmAutoTagService } from './confirm-auto-tag-service.ts'
export { tagModel, type TagCount } from './tag-model.ts'
export { tagService } from './tag-service.ts'
export {
  createTagsController,
  tagsController,
  type TagsController,
  type TagsControllerOptions,
  type TagsState,
} from './tags-controller.ts'
