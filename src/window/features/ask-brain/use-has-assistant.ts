import { settingsStore } from '#core/settings/index.ts'

/** Whether a question has somebody to go to, as far as the settings tell. */
export const useHasAssistant = () =>
  settingsStore((state) => {
    const provider = state.getSetting('ai.provider')
    if (state.getSetting('ai.useManagedAI')) return true
    return Boolean(
      provider === 'ollama'
        ? state.getSetting('ai.ollama.model')
        : state.settings[`ai.${provider}.apiKey` as 'ai.openai.apiKey'],
    )
  })
