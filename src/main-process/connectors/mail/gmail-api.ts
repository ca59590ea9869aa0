import { z } from 'zod'
import { ask, beginningOf, bearer } from '../request.ts'

/** The access token has expired or was revoked. */
export class GmailAuthError extends Error {
  override name = 'GmailAuthError'
}

export interface GmailMessage {
  id: string
  threadId: string
  subject: string
  from: string
  snippet: string
  /** In milliseconds. */
  receivedAt: number
}

const text = z.string().catch('')
const listSchema = z.object({ messages: z.array(z.object({ id: z.string() })).optional() })
const messageSchema = z.object({
  id: z.string(),
  threadId: text,
  snippet: text,
  internalDate: text,
  payload: z.object({ headers: z.array(z.object({ name: text, value: text })).catch([]) }).catch({ headers: [] }),
})
const labelSchema = z.object({ messagesUnread: z.number().catch(0) })

/** The mailbox of one account, of which no message's text is read. */
export function createGmailApi(address: string, accessToken: string) {
  async function read(path: string, query: [string, string][] = []): Promise<unknown> {
    const answer = await ask(`${address}${path}?${new URLSearchParams(query)}`, { headers: bearer(accessToken) })
    if (answer.ok) return answer.json()
    const reason = `(${answer.status}): ${await beginningOf(answer)}`
    if (answer.status === 401 || answer.status === 403) throw new GmailAuthError(`Gmail auth rejected ${reason}`)
    throw new Error(`Gmail API error ${reason}`)
  }

  async function readMessage(listedId: string): Promise<GmailMessage> {
    const { id, threadId, snippet, internalDate, payload } = messageSchema.parse(
      await read(`/messages/${encodeURIComponent(listedId)}`, [
        ['format', 'metadata'],
        ['metadataHeaders', 'Subject'],
        ['metadataHeaders', 'From'],
      ]),
    )
    const header = (wanted: string) => payload.headers.find(({ name }) => name.toLowerCase() === wanted)?.value
    return {
      id,
      threadId,
      subject: header('subject') || '(no subject)',
      from: header('from') ?? '',
      snippet,
      receivedAt: Number(internalDate) || Date.now(),
    }
  }

  return {
    async listGmailMessages(query: string, maximum: number): Promise<GmailMessage[]> {
      const { messages = [] } = listSchema.parse(
        await read('/messages', [
          ['q', query],
          ['maxResults', String(maximum)],
        ]),
      )
      return Promise.all(messages.map(({ id }) => readMessage(id)))
    },
    getGmailInboxUnreadCount: async (): Promise<number> =>
      labelSchema.parse(await read('/labels/INBOX')).messagesUnread,
  }
}
