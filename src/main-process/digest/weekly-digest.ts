import { readFile } from 'node:fs/promises'
import type {
  DigestActivity,
  RediscoveryItem,
  SignatureStat,
  TopicMomentumItem,
  WeeklyDigestReport,
} from '#shared/channels/digest.ts'
import { countWords } from '#shared/notes/index.ts'
import { DAY_MS, isLockedFilePath } from '#shared/paths/index.ts'
import { keepTurnShort } from '../vault/files/index.ts'
import { findConnections } from './connections.ts'
import { CREATED, type IndexQuery, IS_NOTE, rowsOf } from './index-query.ts'
import { noteBaseName } from '#shared/paths/index.ts'
import { findOpenLoops } from './open-loops.ts'
import { countTags } from './tag-counts.ts'
import { weekOf, type Week } from './weeks.ts'

const TOPICS = 5
const NOTES_AT_ONCE = 16
const REVIVED_AFTER = 14 * DAY_MS

async function countWordsOf(path: string): Promise<number> {
  if (isLockedFilePath(path)) return 0
  try {
    return countWords(await readFile(path, 'utf8'))
  } catch (error) {
    console.warn('[digest] failed to read note for word count', error)
    return 0
  }
}

async function countWordsOfAll(paths: string[]): Promise<number> {
  let words = 0
  for (let from = 0; from < paths.length; from += NOTES_AT_ONCE) {
    await keepTurnShort()
    const counts = await Promise.all(paths.slice(from, from + NOTES_AT_ONCE).map(countWordsOf))
    for (const count of counts) words += count
  }
  return words
}

const ACTIVITY = `
  WITH weeks(start, end, startBefore, endBefore) AS (VALUES (?, ?, ?, ?))
  SELECT
    count(*) FILTER (WHERE ${CREATED} BETWEEN startBefore AND endBefore) AS createdBefore,
    count(*) FILTER (WHERE modified BETWEEN start AND end) AS edited,
    count(*) FILTER (WHERE modified BETWEEN startBefore AND endBefore) AS editedBefore,
    count(DISTINCT iif(modified BETWEEN start AND end, CAST((modified - start) / ${DAY_MS} AS INTEGER), NULL)) AS days
  FROM notes, weeks WHERE ${IS_NOTE}`

async function measureActivity(query: IndexQuery, week: Week, before: Week): Promise<DigestActivity> {
  const weeks = [week.start, week.end, before.start, before.end]
  const created = await rowsOf<{ path: string }>(
    query,
    `SELECT path FROM notes WHERE ${CREATED} BETWEEN ? AND ? AND ${IS_NOTE}`,
    [week.start, week.end],
  )
  const [counts] = await rowsOf<Record<'createdBefore' | 'edited' | 'editedBefore' | 'days', number>>(
    query,
    ACTIVITY,
    weeks,
  )
  const { createdBefore, edited, editedBefore, days } = counts!
  return {
    notesCreated: created.length,
    notesEdited: edited,
    wordsWritten: await countWordsOfAll(created.map(({ path }) => path)),
    activeDays: days,
    totalDays: 7,
    notesCreatedDelta: created.length - createdBefore,
    notesEditedDelta: edited - editedBefore,
    wordsWrittenDelta: 0,
  }
}

function trendOf(now: number, before: number): TopicMomentumItem['trend'] {
  if (before === 0) return 'new'
  if (now === before) return 'stable'
  return now > before ? 'rising' : 'falling'
}

async function findTopics(query: IndexQuery, week: Week, before: Week): Promise<TopicMomentumItem[]> {
  const tags = await countTags(query, week, before)
  return tags
    .filter(({ thisWeek }) => thisWeek > 0)
    .sort((one, other) => other.thisWeek - one.thisWeek)
    .slice(0, TOPICS)
    .map(({ tag, thisWeek, lastWeek }) => ({
      tag,
      noteCount: thisWeek,
      trend: trendOf(thisWeek, lastWeek),
      prevCount: lastWeek,
    }))
}

async function findRediscoveries(query: IndexQuery, now: Date): Promise<RediscoveryItem[]> {
  const [week, month] = [weekOf(now), weekOf(now, 4)]
  type Row = { path: string; modified: number }
  const revived = await rowsOf<Row>(
    query,
    `SELECT path, modified FROM notes WHERE modified BETWEEN ? AND ? AND ${CREATED} < ? AND ${IS_NOTE} ORDER BY rowid`,
    [week.start, week.end, now.getTime() - REVIVED_AFTER],
  )
  const lastMonth = await rowsOf<Row>(
    query,
    `SELECT path, modified FROM notes WHERE modified BETWEEN ? AND ? AND ${IS_NOTE} ORDER BY modified DESC LIMIT 3`,
    [month.start, month.end],
  )
  const item =
    (type: RediscoveryItem['type']) =>
    ({ path, modified }: Row) => ({
      type,
      notePath: path,
      noteTitle: noteBaseName(path),
      lastModified: modified,
    })
  return [...revived.map(item('revived')), ...lastMonth.map(item('this_week_last_month'))]
}

type Sections = Pick<WeeklyDigestReport, 'activity' | 'topicMomentum' | 'rediscoveries'>

function chooseStat({ activity, topicMomentum, rediscoveries }: Sections, noteCount: number): SignatureStat {
  const fresh = topicMomentum.filter(({ trend }) => trend === 'new').map(({ tag }) => tag)
  const revived = rediscoveries.filter(({ type }) => type === 'revived').length
  const rising = topicMomentum.find(({ trend }) => trend === 'rising')
  const { activeDays, notesCreated, wordsWritten } = activity
  if (fresh.length >= 2) {
    const description = `You explored ${fresh.join(', ')} for the first time this week`
    return { label: 'New Territories', value: `${fresh.length} new topics`, description }
  }
  if (activeDays >= 6) {
    const description = 'You showed up almost every day this week'
    return { label: 'Consistency', value: `${activeDays}/7 days active`, description }
  }
  if (notesCreated >= 10) {
    return {
      label: 'Prolific',
      value: `${notesCreated} notes created`,
      description: 'A high-output week for your vault',
    }
  }
  if (revived >= 3) {
    const description = 'You brought old ideas back to life this week'
    return { label: 'Reconnected', value: `${revived} notes revived`, description }
  }
  if (rising) {
    const description = `You went from ${rising.prevCount} to ${rising.noteCount} notes on this topic`
    return { label: 'Deep Dive', value: rising.tag, description }
  }
  if (wordsWritten > 0) {
    return {
      label: 'Words Written',
      value: wordsWritten.toLocaleString(),
      description: 'Total words in new notes this week',
    }
  }
  return vaultSize(noteCount)
}

export const vaultSize = (noteCount: number): SignatureStat => ({
  label: 'Vault Size',
  value: `${noteCount} notes`,
  description: 'Your knowledge base continues to grow',
})

/** What the user did this week, from the index. */
export async function generateWeeklyDigest(query: IndexQuery, now = new Date()): Promise<WeeklyDigestReport> {
  const [week, before] = [weekOf(now), weekOf(now, 1)]
  const sections: Sections = {
    activity: await measureActivity(query, week, before),
    topicMomentum: await findTopics(query, week, before),
    rediscoveries: await findRediscoveries(query, now),
  }
  const [total] = await rowsOf<{ count: number }>(query, `SELECT count(*) AS count FROM notes WHERE ${IS_NOTE}`)
  return {
    generatedAt: now.getTime(),
    weekStart: week.start,
    weekEnd: week.end,
    ...sections,
    openLoops: await findOpenLoops(query, now.getTime()),
    connections: await findConnections(query),
    signatureStat: chooseStat(sections, total!.count),
  }
}
