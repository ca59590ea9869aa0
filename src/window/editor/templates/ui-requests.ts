import type { TemplateUiAnswer, TemplateUiRequest } from '#workers/templates/messages.ts'

export type TemplateUiHandler = (request: TemplateUiRequest) => Promise<TemplateUiAnswer>

let handler: TemplateUiHandler | null = null

/** For the screen that shows the questions of scripts. */
export function setTemplateUiHandler(next: TemplateUiHandler | null): void {
  handler = next
}

export const requestTemplateUi = async (request: TemplateUiRequest): Promise<TemplateUiAnswer> =>
  handler ? handler(request) : { cancelled: true, value: null }
