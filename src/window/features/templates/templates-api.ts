import { trackEvent } from '#core/telemetry/index.ts'
import { forgetActs } from '#core/workspace/index.ts'
import { CreateNoteFromTemplateService, type NoteFromTemplate } from './create-note-from-template-service.ts'
import { TemplateFileService, type NoteTemplate } from './template-file-service.ts'

/** What the template screens can do. */
export const templatesApi = {
  index: TemplateFileService.list,
  initialize: TemplateFileService.initialize,
  update: TemplateFileService.save,
  destroy: TemplateFileService.destroy,
  folders: TemplateFileService.listFolders,

  async create({ name, content }: NoteTemplate, target: Omit<NoteFromTemplate, 'content'>) {
    // As for every new note that opens, see `notesController.create`.
    forgetActs()
    const result = await CreateNoteFromTemplateService.call({ content, ...target })
    if (result.success) trackEvent('template_used', { template_name: name })
    return result
  },
  inserted: (templateName: string): void => void trackEvent('template_inserted', { template_name: templateName }),
}
