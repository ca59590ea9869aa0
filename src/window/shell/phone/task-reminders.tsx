import { useEffect } from 'react'
import { useSetting } from '#core/settings/index.ts'
import { openTaskSource, tasksStore, useTaskInfos } from '#core/tasks/index.ts'
import { scheduleTaskReminders, subscribeTaskReminderTaps } from './schedule-reminders.ts'

/** Waits a moment, since many tasks may change at once. */
const SETTLING = 1500

function openTask(id: string) {
  const task = tasksStore.getState().tasks.get(id)
  if (task) openTaskSource(task)
}

/** Schedules the phone's reminders again when tasks change. */
export function PhoneTaskReminders() {
  const { infos } = useTaskInfos()
  const isLoading = tasksStore((state) => state.isLoadingTasks)
  const [enabled] = useSetting('advanced.notificationsEnabled')
  const [daySummary] = useSetting('advanced.dueTodayReminder')
  const [leadMinutes] = useSetting('advanced.advanceWarningMinutes')
  useEffect(() => {
    if (isLoading) return
    const timer = setTimeout(() => {
      scheduleTaskReminders(infos, { enabled, daySummary, leadMinutes }).catch((error) =>
        console.error('[PhoneTaskReminders] Could not schedule reminders:', error),
      )
    }, SETTLING)
    return () => clearTimeout(timer)
  }, [infos, isLoading, enabled, daySummary, leadMinutes])
  useEffect(() => {
    const subscription = subscribeTaskReminderTaps(openTask)
    subscription.catch((error) => console.error('[PhoneTaskReminders] Could not listen for taps:', error))
    return () =>
      void subscription.then(
        (stop) => stop(),
        () => {},
      )
  }, [])
  return null
}
