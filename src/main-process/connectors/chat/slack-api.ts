import { z } from 'zod'
import { ask, bearer } from '../request.ts'
import { postForm } from '../sign-in/index.ts'

/** The vendor no longer accepts the user's token. */
export class SlackAuthError extends Error {
  override name = 'SlackAuthError'
}

export interface SlackMessageMatch {
  channelId: string
  channelName: string | null
  /** The time as Slack writes it, which also identifies the message. */
  messageTs: string
  text: string
  permalink: string | null
  fromUserId: string | null
  /** In milliseconds. */
  receivedAt: number
}

export interface SlackUnreadDm {
  channelId: string
  userId: string
  userName: null
  unreadCount: number
  lastMessageTs: string | null
}

export interface SlackActiveChannel {
  channelId: string
  name: string
  unreadCount: number
  isMember: boolean
}

const AUTH_ERRORS = ['invalid_auth', 'token_revoked', 'token_expired', 'account_inactive', 'not_authed']
const MOST_DMS = 30
const MOST_CHANNELS = 50

const text = z.string().catch('')
const optionalText = z.string().nullable().catch(null)
const count = z.number().catch(0)
const answerSchema = z.looseObject({ ok: z.boolean().catch(true), error: z.string().catch('unknown_error') })
const matchesSchema = z.object({
  messages: z
    .object({
      matches: z
        .array(
          z.object({
            channel: z.object({ id: text, name: optionalText }).catch({ id: '', name: null }),
            ts: text,
            text,
            permalink: optionalText,
            user: optionalText,
          }),
        )
        .default([]),
    })
    .default({ matches: [] }),
})
const channelsSchema = z.object({
  channels: z
    .array(
      z.object({
        id: z.string(),
        user: text,
        name: z.string().catch('(unknown)'),
        unread_count_display: count,
        is_member: z.boolean().catch(false),
      }),
    )
    .default([]),
})
const channelInfoSchema = z.object({
  channel: z.object({
    unread_count_display: count,
    latest: z.object({ ts: optionalText }).catch({ ts: null }),
  }),
})

/** "1700000000.123456" is in seconds. */
const timeOf = (timestamp: string) =>
  /^\d+(\.\d+)?$/.test(timestamp) ? Math.round(Number(timestamp) * 1000) : Date.now()

/** What one user sees in their workspace. */
export function createSlackApi(address: string, token: string) {
  async function call(method: string, fields: Record<string, string>, isPost = false): Promise<unknown> {
    const url = `${address}/${method}`
    const response = isPost
      ? await postForm(url, fields, bearer(token))
      : await ask(`${url}?${new URLSearchParams(fields)}`, { headers: bearer(token) })
    if (!response.ok) throw new Error(`Slack ${method} HTTP ${response.status}`)
    const answer = answerSchema.parse(await response.json())
    if (answer.ok) return answer
    if (AUTH_ERRORS.includes(answer.error)) throw new SlackAuthError(`Slack auth error: ${answer.error}`)
    throw new Error(`Slack ${method} error: ${answer.error}`)
  }

  const listChannels = async (types: string, limit: number) =>
    channelsSchema.parse(await call('conversations.list', { types, limit: String(limit), exclude_archived: 'true' }))
      .channels

  return {
    async searchSlackMessages(query: string, maximum: number): Promise<SlackMessageMatch[]> {
      const fields = { query, count: String(maximum), sort: 'timestamp', sort_dir: 'desc' }
      return matchesSchema.parse(await call('search.messages', fields, true)).messages.matches.map((match) => ({
        channelId: match.channel.id,
        channelName: match.channel.name,
        messageTs: match.ts,
        text: match.text,
        permalink: match.permalink,
        fromUserId: match.user,
        receivedAt: timeOf(match.ts),
      }))
    },

    /** Sends one request after the other, since the service allows only a few at a time. */
    async listSlackUnreadDms(limit: number): Promise<SlackUnreadDm[]> {
      const found: SlackUnreadDm[] = []
      for (const { id, user } of await listChannels('im', MOST_DMS)) {
        if (found.length === limit) break
        if (!user) continue
        const info = await call('conversations.info', { channel: id, include_num_members: 'false' })
        const { unread_count_display: unreadCount, latest } = channelInfoSchema.parse(info).channel
        if (unreadCount > 0) {
          found.push({ channelId: id, userId: user, userName: null, unreadCount, lastMessageTs: latest.ts })
        }
      }
      return found
    },

    async listSlackActiveChannels(limit: number): Promise<SlackActiveChannel[]> {
      const channels = await listChannels('public_channel,private_channel', Math.min(MOST_CHANNELS, 3 * limit))
      return channels
        .filter((channel) => channel.unread_count_display > 0)
        .slice(0, limit)
        .map((channel) => ({
          channelId: channel.id,
          name: channel.name,
          unreadCount: channel.unread_count_display,
          isMember: channel.is_member,
        }))
    },
  }
}
