import { Check, ChevronDown, Clock, Play, Trash2, X, Zap } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { Button, Icon, Spinner, Switch } from '#core/ui/index.ts'
import type { CronExecution, CronSchedule } from '#shared/channels/index.ts'
import { AUTOMATION_ACTIONS, type AutomationAction } from './automation-choices.ts'
import { automationsController } from './automations-controller.ts'
import styles from './automations.module.css'
import { describeCronSchedule } from './describe-cron-schedule.ts'
import { formatRelativeRunTime } from './format-relative-run-time.ts'

interface AutomationItemProps {
  schedule: CronSchedule
  isExpanded: boolean
  onExpand(): void
  onToggle(enabled: boolean): void
  onRun(): Promise<void>
  onDelete(): void
}

const SHOWN_RUNS = 5

const Outcome = ({ status }: { status: string }) => {
  if (status === 'running') return <Spinner />
  const isGood = status === 'success'
  return (
    <span role="img" aria-label={isGood ? 'Succeeded' : 'Failed'} className={isGood ? styles.good : styles.failed}>
      <Icon of={isGood ? Check : X} />
    </span>
  )
}

export function AutomationItem(props: AutomationItemProps) {
  const { schedule, isExpanded, onExpand, onToggle } = props
  const detailsId = useId()
  const action = AUTOMATION_ACTIONS[schedule.action_type as AutomationAction]
  const isEnabled = schedule.enabled === 1
  return (
    <li className={isEnabled ? undefined : styles.off}>
      <header>
        <button type="button" aria-expanded={isExpanded} aria-controls={detailsId} onClick={onExpand}>
          <Icon of={action?.icon ?? Zap} />
          <span>
            <b>{schedule.name}</b>
            <small>
              <Icon of={Clock} />
              <span>
                <bdi dir="ltr">{describeCronSchedule(schedule.cron_expression)}</bdi>
                {isEnabled && schedule.next_run !== null && ` - Next: ${formatRelativeRunTime(schedule.next_run)}`}
              </span>
            </small>
          </span>
          {schedule.last_status && <Outcome status={schedule.last_status} />}
        </button>
        <Switch
          label={`${isEnabled ? 'Disable' : 'Enable'} ${schedule.name}`}
          title={isEnabled ? 'Disable' : 'Enable'}
          checked={isEnabled}
          onChange={onToggle}
        />
        <Icon of={ChevronDown} />
      </header>
      <div id={detailsId} hidden={!isExpanded}>
        {isExpanded && <Details {...props} />}
      </div>
    </li>
  )
}

function Details({ schedule, onRun, onDelete }: AutomationItemProps) {
  const { id, last_run, last_status, last_error, action_type } = schedule
  const action = AUTOMATION_ACTIONS[action_type as AutomationAction]
  const [runs, setRuns] = useState<CronExecution[]>([])
  const [isRunning, setIsRunning] = useState(false)
  useEffect(() => {
    let isCurrent = true
    automationsController.executionLog(id, SHOWN_RUNS).then(
      (found) => isCurrent && setRuns(found),
      // The rest of the details is of use without them.
      () => {},
    )
    return () => void (isCurrent = false)
  }, [id, last_run])

  async function run() {
    setIsRunning(true)
    await onRun()
    setIsRunning(false)
  }

  return (
    <>
      <p>{action ? `${action.label} - ${action.description}` : action_type}</p>
      {last_run !== null && (
        <p>
          Last run: {formatRelativeRunTime(last_run)}
          {last_status === 'error' && last_error && <span className={styles.failed}> - {last_error}</span>}
        </p>
      )}
      {runs.length > 0 && (
        <section>
          <h3>Recent runs</h3>
          <ul>
            {runs.map((entry) => (
              <li key={entry.id}>
                <Outcome status={entry.status} />
                {formatRelativeRunTime(entry.started_at)}
                {entry.result_summary && ` - ${entry.result_summary}`}
              </li>
            ))}
          </ul>
        </section>
      )}
      <div className={styles.acts}>
        <Button icon={isRunning ? undefined : Play} disabled={isRunning} onClick={() => void run()}>
          {isRunning && <Spinner />}
          Run Now
        </Button>
        <Button kind="plain" icon={Trash2} onClick={onDelete}>
          Delete
        </Button>
      </div>
    </>
  )
}
