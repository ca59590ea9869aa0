import { registerAskBrainIpc, type AskBrainGiven } from './ask-brain/index.ts'
import { registerAiIpc } from './channels.ts'
import { createAIUsage, createGetAIConfig } from './configuration/index.ts'
import type { Context } from './context.ts'
import { createEndableRequests } from './endable-requests.ts'

/** Answers from the user's notes, and work on their texts, by the AI service that they have set up. */
export function createAISubject(context: Context & Pick<AskBrainGiven, 'tools' | 'readCalendar'>) {
  const getAIConfig = createGetAIConfig(context)
  const usage = createAIUsage(context.index)
  const runEndable = createEndableRequests(context)
  registerAiIpc({ ...context, getAIConfig, usage, runEndable })
  registerAskBrainIpc({ ...context, getAIConfig, usage, runEndable })
}
