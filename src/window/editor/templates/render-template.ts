import { forgetAnswers } from '#core/notes/unsaved-fields.ts'
import { readClipboard } from '#core/platform/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { hasTemplaterSyntax } from './compile-template.ts'
import { placeCursor } from './cursor-marks.ts'
import { HeldTexts } from './held-texts.ts'
import { runTemplate, templateRunError } from './run-template.ts'
import { extractCursorMarker, renderSimpleTemplate, simpleTemplateFileInfo } from './simple-variables.ts'
import type { RenderedTemplate, TemplateRenderRequest } from './types.ts'
import { vaultForScripts } from './vault-for-scripts.ts'

const ASKS_FOR_CLIPBOARD = /\{\{\s*clipboard\s*\}\}/i

/** Without placeholders and script tags. */
const stripTemplateSyntax = (text: string): string => text.replace(/\{\{[^}]{0,1000}\}\}|<%[^]*?%>/g, '')

function tellScriptsAreOff(): void {
  uiController.showToast('The template\'s scripts stay as text: "Enable Dynamic Templates" is off', 'info', {
    label: 'Open Settings',
    onPress: () => uiController.requestSettings('files'),
  })
}

/** Turns a template into text for a note. If a script has failed, `error` says why. */
export async function renderTemplateForNote(request: TemplateRenderRequest): Promise<RenderedTemplate> {
  const { rawContent, notePath, activeContent = '', selection = '', title } = request
  const { settings, getSetting } = settingsStore.getState()
  const file = simpleTemplateFileInfo(notePath, activeContent)
  const held = new HeldTexts()
  const filled = renderSimpleTemplate(rawContent, {
    file,
    title,
    selection,
    clipboard: ASKS_FOR_CLIPBOARD.test(rawContent) ? stripTemplateSyntax(await readClipboard()) : '',
    dateFormat: getSetting('dailyNotes.dateFormat') || undefined,
    hold: held.hold,
  })
  const text = await held.keepFromPictures(filled)
  const hasScripts = hasTemplaterSyntax(text)
  if (!hasScripts || !getSetting('files.dynamicTemplatesEnabled')) {
    if (hasScripts && !request.isRepeated) tellScriptsAreOff()
    return { ...extractCursorMarker(held.restore(text)), sideEffects: null, error: null }
  }

  const context = {
    ...vaultForScripts(),
    activeNotePath: notePath,
    activeNoteTitle: file?.title ?? null,
    activeNoteContent: activeContent,
    selection,
    vaultPath: request.vaultPath ?? appStore.getState().vaultPath,
    settings,
  }
  const run = await runTemplate(text, context, { held }).finally(forgetAnswers)
  const error = templateRunError(run)
  if (error) return { text: '', cursorOffset: null, sideEffects: null, error }
  const rendered = extractCursorMarker(placeCursor(run))
  const end = rendered.cursorOffset ?? rendered.text.length
  const appended = run.cursorAppends.map(({ content }) => content).join('')
  return {
    text: rendered.text.slice(0, end) + appended + rendered.text.slice(end),
    cursorOffset: rendered.cursorOffset,
    sideEffects: run,
    error: null,
  }
}
