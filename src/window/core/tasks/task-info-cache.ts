import { isOpenTaskType, toTaskInfo, type ActionItem, type TaskInfo, type TaskInfoContext } from '#shared/tasks/index.ts'

const saysTheSame = (one: ActionItem, other: ActionItem) =>
  one.text === other.text && one.status === other.status && one.note_path === other.note_path

/**
 * Reads only the tasks that are new or changed: a vault may have tens of thousands, and any save of a note brings the
 * whole list again.
 */
export function createTaskInfoCache() {
  let lastContext: TaskInfoContext | null = null
  let lastTasks: ReadonlyMap<string, ActionItem> | null = null
  let known = new Map<string, TaskInfo>()
  let infos: readonly TaskInfo[] = []

  function infoOf(task: ActionItem, context: TaskInfoContext): TaskInfo {
    const info = known.get(task.id)
    if (!info || !saysTheSame(info.task, task)) return toTaskInfo(task, context)
    return info.task === task ? info : { ...info, task }
  }

  return function taskInfosOf(tasks: ReadonlyMap<string, ActionItem>, context: TaskInfoContext): readonly TaskInfo[] {
    if (tasks === lastTasks && context === lastContext) return infos
    if (context !== lastContext) known = new Map()
    const next = Array.from(tasks.values(), (task) => infoOf(task, context))
    const openIds = new Set(next.filter(isOpenTaskType).map(({ fields }) => fields.id))
    for (const [index, info] of next.entries()) {
      const blocked = info.fields.dependsOn.some((id) => openIds.has(id))
      if (blocked !== info.blocked) next[index] = { ...info, blocked }
    }
    known = new Map(next.map((info) => [info.task.id, info]))
    infos = next
    lastTasks = tasks
    lastContext = context
    return infos
  }
}
