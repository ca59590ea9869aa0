import { toolsOf, type ToolRunner } from '../tools/index.ts'
import type { JiraIssue } from './jira-api.ts'

export type SearchIssues = (jql: string, limit: number) => Promise<JiraIssue[]>

const limit = { default: 15, maximum: 50, description: 'Maximum issues to return. Default 15, max 50.' }
const days = {
  default: 7,
  maximum: 30,
  description: 'How many days back to look for status changes. Default 7, max 30.',
}

export function jiraTools(runner: ToolRunner<SearchIssues>) {
  const tool = toolsOf(runner)
  const mine = 'assignee = currentUser()'
  return [
    tool(
      'list_my_open_issues',
      'List Jira issues assigned to the connected user that are not yet Done. Sorted by most recently updated.',
      { limit },
      (search, given) => search(`${mine} AND statusCategory != Done ORDER BY updated DESC`, given.limit),
    ),
    tool(
      'list_due_today',
      'List Jira issues assigned to the connected user that are due today or overdue (and not yet Done).',
      { limit },
      (search, given) =>
        search(`${mine} AND statusCategory != Done AND duedate <= now() ORDER BY duedate ASC`, given.limit),
    ),
    tool(
      'list_recent_status_changes',
      'List Jira issues where the connected user is assignee and the status changed in the last N days. Catches "moved to In Review" / "marked Done" since last check.',
      { days, limit },
      (search, given) => search(`${mine} AND status CHANGED AFTER -${given.days}d ORDER BY updated DESC`, given.limit),
    ),
  ]
}
