import type { ConnectorHost } from './types.ts'

/** The vendor's app that the user has registered, or undefined. A text in angle brackets is a placeholder. */
export function resolveClientCredentials(
  { getPreference, unsealSecret }: ConnectorHost,
  connectorId: string,
): { clientId: string; clientSecret: string } | undefined {
  const clientId = getPreference(`integrations.${connectorId}.clientId`) ?? ''
  const clientSecret = unsealSecret(getPreference(`integrations.${connectorId}.clientSecret`) ?? '')
  const isGiven = [clientId, clientSecret].every((text) => text && !text.startsWith('<'))
  return isGiven ? { clientId, clientSecret } : undefined
}
