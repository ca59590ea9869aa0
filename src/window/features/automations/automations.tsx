import { CalendarClock, Plus } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { Button, EmptyState, Icon, Spinner } from '#core/ui/index.ts'
import { uiController } from '#core/workspace/index.ts'
import type { CronSchedule } from '#shared/channels/index.ts'
import { errorText } from '#shared/result.ts'
import { AutomationForm } from './automation-form.tsx'
import { AutomationItem } from './automation-item.tsx'
import { automationsController as controller } from './automations-controller.ts'
import styles from './automations.module.css'

/** The settings page of what Yorv does by itself. */
export default function Automations() {
  const [schedules, setSchedules] = useState<CronSchedule[]>()
  /** Undefined until the form was open. */
  const [isCreating, setIsCreating] = useState<boolean>()
  const [expanded, setExpanded] = useState<string>()

  const load = useCallback(
    () =>
      controller.list().then(setSchedules, (error: unknown) => {
        console.error('[Automations] Failed to load schedules:', error)
        setSchedules((earlier) => earlier ?? [])
      }),
    [],
  )
  useEffect(() => {
    void load()
    return controller.onScheduleExecuted(() => void load())
  }, [load])

  async function change(work: Promise<unknown>) {
    try {
      await work
      await load()
    } catch (error) {
      uiController.showToast(errorText(error), 'error')
    }
  }
  async function remove(id: string) {
    await change(controller.delete(id))
    setExpanded((current) => (current === id ? undefined : current))
  }

  if (!schedules)
    return (
      <div className={styles.loading}>
        <Spinner />
      </div>
    )
  return (
    <div className={styles.automations}>
      <p className={styles.about}>
        <Icon of={CalendarClock} />
        Schedule recurring actions - create daily notes, generate briefs, auto-tag notes - and let Yorv handle it on
        your schedule.
      </p>
      {schedules.length > 0 && (
        <ul>
          {schedules.map((schedule) => (
            <AutomationItem
              key={schedule.id}
              schedule={schedule}
              isExpanded={schedule.id === expanded}
              onExpand={() => setExpanded(schedule.id === expanded ? undefined : schedule.id)}
              onToggle={(enabled) => void change(controller.toggle(schedule.id, enabled))}
              onRun={() => change(controller.runNow(schedule.id))}
              onDelete={() => void remove(schedule.id)}
            />
          ))}
        </ul>
      )}
      {schedules.length === 0 && !isCreating && (
        <EmptyState icon={CalendarClock} title="No automations yet. Create one to get started." />
      )}
      {isCreating ? (
        <AutomationForm
          onCreated={() => {
            setIsCreating(false)
            void load()
          }}
          onCancel={() => setIsCreating(false)}
        />
      ) : (
        <Button
          icon={Plus}
          // The focus returns from the form.
          autoFocus={isCreating === false}
          onClick={() => {
            controller.createStarted()
            setIsCreating(true)
          }}
        >
          New Automation
        </Button>
      )}
    </div>
  )
}
