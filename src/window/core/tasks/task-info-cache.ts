import {
  isOpenTaskType,
  markBlocked,
  toTaskInfo,
  type ActionItem,
  type TaskInfo,
  type TaskInfoContext,
} from '#shared/tasks/index.ts'
import { inTurns, SHORT_LIST } from '../lib/in-turns.ts'
import { changedTaskIds, type TaskMap } from './task-map.ts'

const saysTheSame = (one: ActionItem, other: ActionItem) =>
  one.text === other.text && one.status === other.status && one.note_path === other.note_path

const isWaiting = (info?: TaskInfo) => Boolean(info?.fields.dependsOn.length)
/** Returns the id by which other tasks wait for this one. Null if they needn't wait, since it is finished. */
const openIdOf = (info?: TaskInfo) => (info && isOpenTaskType(info) && info.fields.id) || null

interface Reading {
  tasks: TaskMap
  context: TaskInfoContext | null
  infos: readonly TaskInfo[]
  /** The index of each task in `infos`. */
  places: Map<string, number>
}

/**
 * Reads only the tasks that are new or changed: a vault may have tens of thousands, and any save of a note may change
 * one. Where very many have to be read, the answer stays the old one until `onRead` is called.
 */
export function createTaskInfoCache(onRead = () => {}) {
  let known: Reading = { tasks: new Map(), context: null, infos: [], places: new Map() }
  let coming: Reading | null = null

  function infoOf(task: ActionItem, context: TaskInfoContext): TaskInfo {
    const info = context === known.context ? known.infos[known.places.get(task.id) ?? -1] : undefined
    if (!info || !saysTheSame(info.task, task)) return toTaskInfo(task, context)
    return info.task === task ? info : { ...info, task }
  }

  function readChanged(tasks: TaskMap, context: TaskInfoContext, ids: readonly string[]): void {
    const { places } = known
    const infos = known.infos.slice()
    const changes = ids.map((id) => [id, tasks.has(id) ? infoOf(tasks.get(id)!, context) : undefined] as const)
    let isBlockingTouched = false
    for (const [id, info] of changes) {
      const at = places.get(id) ?? infos.length
      isBlockingTouched ||= isWaiting(info) || isWaiting(infos[at]) || openIdOf(info) !== openIdOf(infos[at])
      // The last task moves to the place of the deleted one.
      const next = info ?? infos.pop()!
      places.delete(id)
      if (!info && at === infos.length) continue
      infos[at] = next
      places.set(next.task.id, at)
    }
    if (isBlockingTouched) markBlocked(infos)
    known = { tasks, context, infos, places }
  }

  function readAll(tasks: TaskMap, context: TaskInfoContext): void {
    const infos: TaskInfo[] = []
    const reading: Reading = (coming = { tasks, context, infos, places: new Map() })
    const take = (task: ActionItem) => reading.places.set(task.id, infos.push(infoOf(task, context)) - 1)
    const end = () => {
      markBlocked(infos)
      known = reading
      coming = null
    }
    const work = inTurns([...tasks.values()], take, () => coming === reading)
    if (tasks.size <= SHORT_LIST) return end()
    void work.then(() => {
      if (coming !== reading) return
      end()
      onRead()
    })
  }

  return function taskInfosOf(tasks: TaskMap, context: TaskInfoContext): readonly TaskInfo[] {
    if (tasks === known.tasks && context === known.context) return known.infos
    const ids = context === known.context && changedTaskIds(known.tasks, tasks)
    if (ids && ids.length <= SHORT_LIST) readChanged(tasks, context, ids)
    else if (!coming || tasks.size <= SHORT_LIST) readAll(tasks, context)
    return known.infos
  }
}
