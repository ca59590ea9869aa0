import { LayoutTemplate, TextCursorInput } from 'lucide-react'
import { registerCommands } from '#core/registry/commands.ts'
import { registerFeatureService } from '#core/registry/feature-services.ts'
import { openOverlay, overlays } from '#core/registry/overlays.ts'
import { registerVaultStep } from '#core/registry/window-services.ts'
import { settingsStore } from '#core/settings/index.ts'
import { setTemplateUiHandler } from '#editor/templates/ui-requests.ts'
import type { TemplateQuestion } from './prompts/ask-user.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    templates: object
    'insert-template': object
    'template-prompts': TemplateQuestion
  }
}
declare module '#core/registry/feature-services.ts' {
  interface FeatureServices {
    /** Writes the template of its folder, if there is one, into a note that was just made. */
    'folder-templates': { fill(notePath: string): Promise<void> }
  }
}
declare module '#core/registry/window-events.ts' {
  interface WindowEvents {
    'open-insert-template': undefined
  }
}

overlays.add({ id: 'templates', load: () => import('./templates-modal.tsx') })
overlays.add({ id: 'insert-template', load: () => import('./insert-template-modal.tsx') })
overlays.add({ id: 'template-prompts', load: () => import('./prompts/template-prompt-host.tsx') })
setTemplateUiHandler(async (request) => (await import('./prompts/ask-user.ts')).askUser(request))

registerCommands([
  {
    id: 'open-templates',
    title: 'New Note from Template',
    description: 'Create a new note from a template',
    icon: LayoutTemplate,
    category: 'file',
    shortcut: 'shortcuts.templates',
    run: () => openOverlay('templates'),
  },
  {
    id: 'insert-template',
    title: 'Insert Template into Note',
    description: 'Pick a template and insert it at the cursor',
    icon: TextCursorInput,
    category: 'file',
    shortcut: 'shortcuts.insertTemplate',
    event: 'open-insert-template',
    run: () => openOverlay('insert-template'),
  },
])

registerFeatureService('folder-templates', {
  async fill(notePath) {
    const setting = settingsStore.getState().getSetting('files.folderTemplates').trim()
    if (!setting || setting === '[]') return
    await (await import('./folder-templates.ts')).fillFromFolderTemplate(notePath)
  },
})

registerVaultStep(async (vaultPath) => {
  const { runStartupTemplates } = await import('./startup-templates.ts')
  await runStartupTemplates({ vaultPath, settings: settingsStore.getState().settings })
})
