import { getRuntime } from '../runtime/runtime-context.ts'
import { createTagsController } from './tags-controller.ts'
import { appStore } from '../workspace/app-store.ts'
import { uiController } from '../workspace/ui-controller.ts'

const { db, fs } = getRuntime().adapters

export const tagsController = createTagsController({
  db,
  fs,
  store: appStore,
  setSidebarCollapsed: uiController.setSidebarCollapsed,
})
