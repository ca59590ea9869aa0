export type {
  TemplateChanges,
  TemplateRunResult,
  TemplateUiAnswer,
  TemplateUiRequest,
} from '#workers/templates/messages.ts'
export { renderTemplateForNote } from './render-template.ts'
export type { RenderedTemplate, TemplateRenderRequest, TemplateRunContext } from './types.ts'
export { requestTemplateUi, setTemplateUiHandler, type TemplateUiHandler } from './ui-requests.ts'
