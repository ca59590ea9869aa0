import { workspaceSessionWriter, type WorkspaceSession } from '../workspace/workspace-session.ts'
import type { VaultPreferencesAccessor } from './vault-preferences-service.ts'

/** The tabs of vaults that were left, the latest first: [the vault's path, its session]. */
const LEFT_SESSIONS = 'leftVaultSessions'
const MOST_SESSIONS = 20

type LeftSession = [vault: string, session: string]

const isLeftSession = (stored: unknown): stored is LeftSession =>
  Array.isArray(stored) && stored.length === 2 && stored.every((part) => typeof part === 'string')

async function readSessions(preferences: VaultPreferencesAccessor): Promise<LeftSession[]> {
  const stored = await preferences.get([LEFT_SESSIONS])
  try {
    const sessions: unknown = JSON.parse(stored[LEFT_SESSIONS] || '[]')
    return Array.isArray(sessions) ? sessions.filter(isLeftSession) : []
  } catch (error) {
    console.error('[VaultController] Failed to parse the tabs of other vaults:', error)
    return []
  }
}

export async function keepVaultSession(
  preferences: VaultPreferencesAccessor,
  vault: string,
  session: WorkspaceSession,
): Promise<void> {
  const others = (await readSessions(preferences)).filter(([path]) => path !== vault)
  const sessions = [[vault, workspaceSessionWriter.serialize(session)], ...others].slice(0, MOST_SESSIONS)
  await preferences.set(LEFT_SESSIONS, JSON.stringify(sessions))
}

export const findVaultSession = async (preferences: VaultPreferencesAccessor, vault: string): Promise<string | null> =>
  (await readSessions(preferences)).find(([path]) => path === vault)?.[1] ?? null
