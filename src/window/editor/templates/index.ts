export type {
  TemplateChanges,
  TemplateRunResult,
  TemplateUiAnswer,
  TemplateUiRequest,
} from '#workers/templates/messages.ts'
export { applyTemplateChanges } from './apply-changes.ts'
export { insertTemplate, insertTemplateAtCursor, type TemplateInsertion, type TypedCommand } from './insert-template.ts'
export { renderTemplateForNote } from './render-template.ts'
export { runTemplate, templateRunError } from './run-template.ts'
export type { RenderedTemplate, TemplateRenderRequest, TemplateRunContext } from './types.ts'
export { requestTemplateUi, setTemplateUiHandler, type TemplateUiHandler } from './ui-requests.ts'
