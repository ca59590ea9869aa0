import { join } from 'node:path'
import { serviceAddresses } from '../../service-addresses.ts'
import { programFolder } from '../../folders.ts'
import type { Context } from '../context.ts'
import { createGetLocalRuntimeInstaller } from '../runtime/index.ts'
import { registerLocalSuggestionIpc } from './channels.ts'
import { createSuggestionEngine } from './engine.ts'
import { createLocalSuggestionModel } from './local-suggestion-model.ts'
import { createSuggestionModelFiles } from './models.ts'

/** Suggestions while writing. Nothing is loaded before the first one is asked for. */
export function createLocalSuggestions({ channels, platformDataFolder, getSetting, settings }: Context) {
  const folder = join(platformDataFolder, 'local-suggestions')
  const files = createSuggestionModelFiles(folder)
  const getInstaller = createGetLocalRuntimeInstaller(programFolder(), platformDataFolder)
  const model = createLocalSuggestionModel({
    files,
    engine: createSuggestionEngine(join(folder, 'engine'), join(programFolder(), 'assets/suggestion-engine')),
    hub: serviceAddresses().modelHub,
    getInstaller,
  })
  const isSwitchedOn = () => getSetting('editor.localSuggestionsEnabled')
  registerLocalSuggestionIpc({ channels, files, model, getInstaller, isSwitchedOn })
  let wasSwitchedOn = isSwitchedOn()
  settings.onChange(() => {
    // A model is first started before that.
    if (wasSwitchedOn && !isSwitchedOn()) model.stopLocalModel('local suggestions switched off')
    wasSwitchedOn = isSwitchedOn()
  })
  return model
}
