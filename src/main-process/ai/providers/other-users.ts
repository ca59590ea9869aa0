import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { listeningUsers } from '../../pages/peer-user.ts'
import { OllamaError } from './ai-error.ts'

type Ask = (user: string) => Promise<boolean>

let ask: Ask = async () => false
/** `given` asks whether a program of this user of the machine may get questions and notes. */
export const askAboutOtherUsers = (given: Ask): void => void (ask = given)

/** Also holds the questions that are still open. */
const allowed = new Map<number, Promise<boolean>>()

/** Services have accounts with low numbers, or with one of those that the system gives out anew at each start. */
const isService = (user: number) => user < 1000 || (user >= 61184 && user <= 65519)

async function nameOf(user: number): Promise<string> {
  const accounts = await readFile('/etc/passwd', 'utf8').catch(() => '')
  return new RegExp(`^([^:\n]+):[^:\n]*:${user}:`, 'm').exec(accounts)?.[1] ?? String(user)
}

/** Any user can listen at the address of a local service that isn't running. Throws unless our user trusts them. */
export async function refuseOtherUsers(socket: Socket): Promise<void> {
  for (const user of await listeningUsers(socket)) {
    if (user === process.getuid?.() || isService(user)) continue
    const answer = allowed.get(user) ?? nameOf(user).then(ask)
    allowed.set(user, answer)
    if (await answer) continue
    allowed.delete(user)
    throw new OllamaError('Another user of this computer answers in place of Ollama, so nothing was sent.', {
      status: 403,
    })
  }
}
