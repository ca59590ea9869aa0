import { isNativeMobile } from '#core/platform/index.ts'
import { isBoardCard } from '#core/tasks/index.ts'
import { endTaskDrag, startTaskDrag } from '#features/tasks/index.ts'
import { PlannerTaskCheckbox, type PlannerTaskCheckboxProps } from '../day-panel/planner-task-checkbox.tsx'
import { isDoneTask } from '../planner-view.ts'
import { usePlannerParts } from './planner-context.ts'
import styles from './head.module.css'

/** A task without a time, or one that is left from an earlier day: then with the day's label. */
export function TaskChip({ info, day, onTick }: PlannerTaskCheckboxProps & { day?: string }) {
  const { actions } = usePlannerParts()
  const isDone = isDoneTask(info)
  const canDrag = !isDone && !isBoardCard(info.task) && !isNativeMobile()
  const tip = `${info.title}${day ? `, ${day}` : ''}${canDrag ? '. Drag onto the grid to give it a time.' : ''}`
  const state = isDone ? styles.done : info.overdue ? styles.overdue : info.slipped ? styles.slipped : ''
  return (
    <div
      className={`${styles.chip} ${state}`}
      draggable={canDrag}
      onDragStart={(event) => startTaskDrag(event, info)}
      onDragEnd={endTaskDrag}
    >
      <PlannerTaskCheckbox info={info} onTick={onTick} />
      <button type="button" className={styles.title} data-place data-tip={tip} onClick={() => actions.openTask(info)}>
        <span className="cut">{info.title}</span>
        {day && <small>{day}</small>}
      </button>
    </div>
  )
}
