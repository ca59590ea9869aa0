import type { BuriedGem, SignatureStat, VaultInsightReport, VaultOverview } from '#shared/channels/digest.ts'
import { DAY_MS } from '#shared/paths/index.ts'
import { countOrphans, findConnections } from './connections.ts'
import { CREATED, type IndexQuery, IS_NOTE, rowsOf } from './index-query.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { findOpenLoops } from './open-loops.ts'
import { countTags } from './tag-counts.ts'
import { WEEK, weekOf } from './weeks.ts'
import { vaultSize } from './weekly-digest.ts'

const BURIED_AFTER = 180 * DAY_MS
const MOST = 10

async function describeVault(query: IndexQuery): Promise<VaultOverview> {
  const [row] = await rowsOf<{ total: number; oldest: number | null; newest: number | null }>(
    query,
    `SELECT count(*) AS total, min(${CREATED}) AS oldest, max(${CREATED}) AS newest FROM notes WHERE ${IS_NOTE}`,
  )
  const { total, oldest, newest } = row!
  const [from, to] = [oldest ?? 0, newest ?? 0]
  const weeks = total === 0 ? 0 : Math.max(1, Math.round((to - from) / WEEK))
  return {
    totalNotes: total,
    oldestNoteDate: from,
    newestNoteDate: to,
    timeSpanWeeks: weeks,
    avgNotesPerWeek: weeks && Math.round((total / weeks) * 10) / 10,
  }
}

async function findBuriedGems(query: IndexQuery, now: number): Promise<BuriedGem[]> {
  const rows = await rowsOf<{ path: string; modified: number }>(
    query,
    `SELECT path, modified FROM notes WHERE modified < ? AND ${IS_NOTE} ORDER BY modified LIMIT ${MOST}`,
    [now - BURIED_AFTER],
  )
  return rows.map(({ path, modified }) => ({
    notePath: path,
    noteTitle: noteBaseName(path),
    daysSinceModified: Math.floor((now - modified) / DAY_MS),
  }))
}

async function chooseStat(
  query: IndexQuery,
  overview: VaultOverview,
  top?: { tag: string; noteCount: number },
): Promise<SignatureStat> {
  const { timeSpanWeeks: weeks, avgNotesPerWeek, totalNotes } = overview
  if (weeks >= 4) {
    const description = `Your vault spans ${weeks} weeks with ${avgNotesPerWeek} notes/week on average`
    return { label: 'Vault Span', value: `${weeks} weeks`, description }
  }
  const orphans = await countOrphans(query)
  if (orphans > 5) {
    const description = `${orphans} notes have no links or tags - connect them to unlock their potential`
    return { label: 'Orphan Notes', value: `${orphans}`, description }
  }
  if (top) {
    return {
      label: 'Top Topic',
      value: `#${top.tag}`,
      description: `Your most explored topic with ${top.noteCount} notes`,
    }
  }
  return vaultSize(totalNotes)
}

/** The vault as a whole, from the index. */
export async function generateVaultInsight(query: IndexQuery, now = new Date()): Promise<VaultInsightReport> {
  const overview = await describeVault(query)
  const tags = await countTags(query, weekOf(now), weekOf(now, 1))
  const knowledgeMap = tags
    .sort((one, other) => other.notes - one.notes)
    .slice(0, MOST)
    .map(({ tag, notes }) => ({ tag, noteCount: notes }))
  return {
    generatedAt: now.getTime(),
    noteCount: overview.totalNotes,
    overview,
    knowledgeMap,
    openLoops: await findOpenLoops(query, now.getTime()),
    buriedGems: await findBuriedGems(query, now.getTime()),
    connections: await findConnections(query),
    signatureStat: await chooseStat(query, overview, knowledgeMap[0]),
  }
}
