import { toolsOf, type ToolRunner } from '../tools/index.ts'
import type { createSlackApi } from './slack-api.ts'

export interface SlackAccess {
  slack: ReturnType<typeof createSlackApi>
  userId: string
}

const HOUR_MS = 3_600_000
const limit = (what: string, byDefault: number, maximum: number) => ({
  default: byDefault,
  maximum,
  description: `Maximum ${what} to return. Default ${byDefault}, max ${maximum}.`,
})
const hours = { default: 24, maximum: 168, description: 'Hours back to search. Default 24, max 168.' }

export function slackTools(runner: ToolRunner<SlackAccess>) {
  const tool = toolsOf(runner)
  return [
    tool(
      'list_mentions',
      'List recent Slack messages that mention the connected user. Useful for catching up on what people need from you.',
      { hours, limit: limit('mentions', 10, 25) },
      ({ slack, userId }, given) => {
        const since = new Date(Date.now() - given.hours * HOUR_MS).toISOString().slice(0, 10)
        return slack.searchSlackMessages(`<@${userId}> after:${since}`, given.limit)
      },
    ),
    tool(
      'list_unread_dms',
      'List Slack direct messages with unread messages, plus their unread counts. Caps at 30 IMs scanned.',
      { limit: limit('DMs', 5, 15) },
      ({ slack }, given) => slack.listSlackUnreadDms(given.limit),
    ),
    tool(
      'list_active_channels',
      'List Slack public/private channels with unread activity, ranked by unread count.',
      { limit: limit('channels', 10, 25) },
      ({ slack }, given) => slack.listSlackActiveChannels(given.limit),
    ),
  ]
}
