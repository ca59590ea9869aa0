import { readClipboard } from '#core/platform/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { extractCursorMarker, renderSimpleTemplate, simpleTemplateFileInfo } from './simple-variables.ts'
import type { RenderedTemplate, TemplateRenderRequest } from './types.ts'

const ASKS_FOR_CLIPBOARD = /\{\{\s*clipboard\s*\}\}/i

/** Without placeholders and script tags. */
export const stripTemplateSyntax = (text: string): string => text.replace(/\{\{[^}]*\}\}|<%[^]*?%>/g, '')

/** Turns a template into text for a note. A failed script is told in `error`. */
export async function renderTemplateForNote(request: TemplateRenderRequest): Promise<RenderedTemplate> {
  const { rawContent, notePath, activeContent = '', selection = '', title } = request
  const clipboard = ASKS_FOR_CLIPBOARD.test(rawContent) ? stripTemplateSyntax(await readClipboard()) : ''
  const text = renderSimpleTemplate(rawContent, {
    file: simpleTemplateFileInfo(notePath, activeContent),
    title,
    selection,
    clipboard,
    dateFormat: settingsStore.getState().getSetting('dailyNotes.dateFormat') || undefined,
  })
  return { ...extractCursorMarker(text), sideEffects: null, error: null }
}
