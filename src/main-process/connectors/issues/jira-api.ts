import { z } from 'zod'
import { ask, beginningOf, bearer } from '../request.ts'

/** The access token has expired or was revoked. */
export class JiraAuthError extends Error {
  override name = 'JiraAuthError'
}

export interface JiraIssue {
  id: string
  key: string
  summary: string
  status: string
  statusCategory: 'todo' | 'indeterminate' | 'done' | 'unknown'
  assignee: string | null
  priority: string | null
  dueDate: string | null
  updated: string
  url: string
}

export interface JiraSite {
  cloudId: string
  siteUrl: string
}

const STATUS_CATEGORIES: Record<string, JiraIssue['statusCategory']> = {
  new: 'todo',
  undefined: 'todo',
  indeterminate: 'indeterminate',
  done: 'done',
}
const FIELDS = ['summary', 'status', 'assignee', 'priority', 'duedate', 'updated']

const text = z.string().catch('')
const optionalText = z.string().nullable().catch(null)
const issuesSchema = z.object({
  issues: z
    .array(
      z.object({
        id: text,
        key: text,
        fields: z.object({
          summary: text,
          status: z
            .object({ name: text, statusCategory: z.object({ key: text }).catch({ key: '' }) })
            .catch({ name: '', statusCategory: { key: '' } }),
          assignee: z.object({ displayName: optionalText }).catch({ displayName: null }),
          priority: z.object({ name: optionalText }).catch({ name: null }),
          duedate: optionalText,
          updated: text,
        }),
      }),
    )
    .default([]),
})
const sitesSchema = z.array(z.object({ id: z.string(), url: text, scopes: z.array(z.string()).catch([]) })).catch([])

const refused = async (what: string, answer: Response) => `${what} (${answer.status}): ${await beginningOf(answer)}`

/** The first site whose issues the account may read. */
export async function findJiraSite(address: string, accessToken: string): Promise<JiraSite> {
  const answer = await ask(`${address}/oauth/token/accessible-resources`, { headers: bearer(accessToken) })
  if (!answer.ok) throw new Error(await refused('accessible-resources failed', answer))
  const sites = sitesSchema.parse(await answer.json().catch(() => null))
  const site = sites.find(({ scopes }) => scopes.some((scope) => scope.startsWith('read:jira-')))
  if (!site) {
    throw new Error(
      'No Jira sites are accessible to this account. Ask your admin to add the OAuth app to a Jira product.',
    )
  }
  return { cloudId: site.id, siteUrl: site.url }
}

export async function searchJiraIssues(
  address: string,
  accessToken: string,
  { cloudId, siteUrl }: JiraSite,
  jql: string,
  maxResults = 25,
): Promise<JiraIssue[]> {
  const answer = await ask(`${address}/ex/jira/${encodeURIComponent(cloudId)}/rest/api/3/search/jql`, {
    method: 'POST',
    headers: { ...bearer(accessToken), Accept: 'application/json', 'Content-Type': 'application/json' },
    body: JSON.stringify({ jql, maxResults, fields: FIELDS }),
  })
  if (answer.status === 401 || answer.status === 403)
    throw new JiraAuthError(await refused('Jira auth rejected', answer))
  if (!answer.ok) throw new Error(await refused('Jira API error', answer))
  return issuesSchema.parse(await answer.json()).issues.map(({ id, key, fields }) => ({
    id,
    key,
    summary: fields.summary,
    status: fields.status.name,
    statusCategory: STATUS_CATEGORIES[fields.status.statusCategory.key] ?? 'unknown',
    assignee: fields.assignee.displayName,
    priority: fields.priority.name,
    dueDate: fields.duedate,
    updated: fields.updated,
    url: `${siteUrl}/browse/${key}`,
  }))
}
