import { toolsOf, type ToolRunner } from '../tools/index.ts'
import type { createGmailApi } from './gmail-api.ts'

const days = (byDefault: number) => ({
  default: byDefault,
  maximum: 30,
  description: `How many days back to look. Default ${byDefault}.`,
})
const limit = { default: 10, maximum: 25, description: 'Maximum messages to return. Default 10, hard cap 25.' }

export function gmailTools(runner: ToolRunner<ReturnType<typeof createGmailApi>>) {
  const tool = toolsOf(runner)
  return [
    tool(
      'search_recent_unread',
      'List unread Gmail messages received in the last N days. Returns metadata only (subject, sender, snippet); does not include the message body.',
      { days: days(1), limit },
      (gmail, given) => gmail.listGmailMessages(`is:unread newer_than:${given.days}d`, given.limit),
    ),
    tool(
      'list_important_threads',
      'List Gmail messages flagged as Important by Google in the last N days. Useful for "what should I look at first?" briefings.',
      { days: days(7), limit },
      (gmail, given) => gmail.listGmailMessages(`is:important newer_than:${given.days}d`, given.limit),
    ),
    tool('get_unread_count', "Total number of unread messages in the user's Gmail inbox.", {}, async (gmail) => ({
      count: await gmail.getGmailInboxUnreadCount(),
    })),
  ]
}
