import { getRuntime } from '../runtime/runtime-context.ts'
import { createTagsController } from '../services/tags-controller.ts'
import { appStore } from '../stores/app-store.ts'
import { uiController } from './ui-controller.ts'

const { db, fs } = getRuntime().adapters

export const tagsController = createTagsController({
  db,
  fs,
  store: appStore,
  setSidebarCollapsed: uiController.setSidebarCollapsed,
})
