import type { AssistantRefusal } from '#shared/channels/assistant.ts'

const common = {
  'no-api-key': 'No API key configured. Set one in Settings > AI.',
  'no-ollama-model': 'No Ollama model selected. Configure one in Settings > AI.',
  'no-session': 'Sign in to Yorv Sync in Settings > Sync to use Managed AI.',
  quota_exceeded: "You've reached your monthly Managed AI limit.",
}

/** The assistant answers once the user has set one up. */
export const needsAiSetup = ({ error }: AssistantRefusal): boolean =>
  error === 'no-api-key' || error === 'no-ollama-model'

/** Says why there is no answer. The texts are those for codes of errors and of blocked requests. */
export function describeRefusal(
  { message, error = '', blocked_reason = '' }: AssistantRefusal,
  texts: Record<string, string>,
  otherwise: string,
): string {
  const all: Record<string, string> = { ...common, ...texts }
  return message || all[error] || all[blocked_reason] || otherwise
}
