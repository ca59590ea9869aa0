export { tagsController } from './tags-controller.ts'
