import { askInPage } from '../shell/questions.ts'
import { registerAskBrainIpc, type AskBrainGiven } from './ask-brain/index.ts'
import { registerAiIpc } from './channels.ts'
import { createAIUsage, createGetAIConfig } from './configuration/index.ts'
import type { Context } from './context.ts'
import { createEndableRequests } from './endable-requests.ts'
import { askAboutOtherUsers } from './providers/index.ts'

/** Answers from the user's notes, and work on their texts, by the AI service that they have set up. */
export function createAISubject(context: Context & Pick<AskBrainGiven, 'tools' | 'readCalendar'>) {
  askAboutOtherUsers(async (user) => {
    const page = context.pages.main()
    if (!page) return false
    const button = await askInPage(page, {
      title: 'Another user answers in place of Ollama',
      message: `A program of the user "${user}" answers at Ollama's address. It would get your questions and notes.`,
      buttons: ['Cancel', 'Send anyway'],
      isDangerous: true,
    })
    return button === 1
  })
  const getAIConfig = createGetAIConfig(context)
  const usage = createAIUsage(context.index)
  const runEndable = createEndableRequests(context)
  registerAiIpc({ ...context, getAIConfig, usage, runEndable })
  registerAskBrainIpc({ ...context, getAIConfig, usage, runEndable })
}
