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
export function createLocalSuggestions({
  channels,
  platformDataFolder,
}: Pick<Context, 'channels' | 'platformDataFolder'>) {
  const folder = join(platformDataFolder, 'local-suggestions')
  const files = createSuggestionModelFiles(folder)
  const getInstaller = createGetLocalRuntimeInstaller(programFolder(), platformDataFolder)
  const model = createLocalSuggestionModel({
    files,
    engine: createSuggestionEngine(join(folder, 'engine'), join(programFolder(), 'assets/suggestion-engine')),
    hub: serviceAddresses().modelHub,
    getInstaller,
  })
  registerLocalSuggestionIpc({ channels, files, model, getInstaller })
  return model
}
