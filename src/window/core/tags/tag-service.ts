import { tagModel } from './tag-model.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { ConfirmAutoTagService } from './confirm-auto-tag-service.ts'

export const tagService = {
  loadManualTags: tagModel.allManual,
  loadAllAutoTags: tagModel.allAutoTags,
  autoTagsForNote: tagModel.autoTagsForNote,
  getTagsSince: tagModel.tagsSince,
  getResurfacingTags: tagModel.resurfacingTags,
  confirmAutoTag: ConfirmAutoTagService.call,
  rejectAutoTag: tagModel.rejectAutoTag,

  async notePathsForTag(db: RuntimeDatabase, tag: string): Promise<{ manual: string[]; auto: string[] }> {
    const [manual, auto] = await Promise.all([
      tagModel.notePathsForManualTag(db, tag),
      tagModel.notePathsForAutoTag(db, tag),
    ])
    return { manual, auto }
  },

  async removeTagsForNote(db: RuntimeDatabase, path: string): Promise<void> {
    await tagModel.removeManualTagsForNote(db, path)
    await tagModel.removeAutoTagsForNote(db, path)
  },
}
