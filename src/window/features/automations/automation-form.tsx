import { CalendarClock } from 'lucide-react'
import { useEffect, useRef, useState, type FormEvent } from 'react'
import { Button, Icon, Select, Spinner, TextField } from '#core/ui/index.ts'
import { errorText } from '#shared/result.ts'
import { AUTOMATION_ACTIONS, AUTOMATION_SCHEDULE_PRESETS, type AutomationAction } from './automation-choices.ts'
import { automationsController } from './automations-controller.ts'
import styles from './automations.module.css'
import { describeCronSchedule } from './describe-cron-schedule.ts'

const ACTION_TYPES = Object.keys(AUTOMATION_ACTIONS) as AutomationAction[]
const EXAMPLE = '0 9 * * 1-5'
const PRESET_CHOICES = AUTOMATION_SCHEDULE_PRESETS.map(({ id, label, category }) => ({
  value: id,
  label,
  group: category.charAt(0).toUpperCase() + category.slice(1),
}))

export function AutomationForm({ onCreated, onCancel }: { onCreated(): void; onCancel(): void }) {
  const [name, setName] = useState('')
  const [actionType, setActionType] = useState<AutomationAction>('create_daily_note')
  const [presetId, setPresetId] = useState('morning-8')
  const [custom, setCustom] = useState('')
  const [isCustom, setIsCustom] = useState(false)
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  const form = useRef<HTMLFormElement>(null)
  // The focus alone shows no more than the first field.
  useEffect(() => void form.current?.scrollIntoView({ block: 'nearest' }), [])
  const preset = AUTOMATION_SCHEDULE_PRESETS.find(({ id }) => id === presetId)

  async function create() {
    if (!name.trim()) return setError('Give your automation a name')
    const cronExpression = isCustom ? custom : (preset?.cron ?? EXAMPLE)
    if (isCustom) {
      const { valid, error: reason } = await automationsController.validateExpression(cronExpression)
      if (!valid) return setError(reason || 'Invalid cron expression')
    }
    const schedule = { name: name.trim(), cronExpression, actionType, actionConfig: {} }
    await automationsController.create(schedule, isCustom ? 'custom' : presetId)
    onCreated()
  }
  async function submit(event: FormEvent) {
    event.preventDefault()
    if (isSaving) return
    setError('')
    setIsSaving(true)
    await create().catch((reason: unknown) => setError(errorText(reason)))
    setIsSaving(false)
  }

  return (
    <form ref={form} className={styles.form} aria-label="New Automation" onSubmit={(event) => void submit(event)}>
      <h2>New Automation</h2>
      <div>
        <h3>Name</h3>
        <TextField label="Name" placeholder="e.g., Morning daily note" value={name} onChange={setName} autoFocus />
      </div>
      <fieldset>
        <legend>Action</legend>
        {ACTION_TYPES.map((type) => {
          const { label, description, icon } = AUTOMATION_ACTIONS[type]
          return (
            <label key={type}>
              <input type="radio" name="action" checked={type === actionType} onChange={() => setActionType(type)} />
              <Icon of={icon} />
              <span>
                <b>{label}</b>
                <small>{description}</small>
              </span>
            </label>
          )
        })}
      </fieldset>
      <div>
        <h3>Schedule</h3>
        <div className={styles.schedule}>
          {isCustom ? (
            <TextField
              label="Cron expression"
              placeholder={EXAMPLE}
              className={styles.expression}
              value={custom}
              onChange={setCustom}
            />
          ) : (
            <Select label="Schedule" value={presetId} choices={PRESET_CHOICES} onChange={setPresetId} />
          )}
          <Button kind="plain" onClick={() => setIsCustom(!isCustom)}>
            {isCustom ? 'Use presets' : 'Use custom cron expression'}
          </Button>
        </div>
        <small className={styles.meaning}>
          <Icon of={CalendarClock} />
          {isCustom
            ? custom.trim()
              ? describeCronSchedule(custom)
              : 'minute hour day month weekday'
            : preset?.description}
        </small>
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      <div className={styles.acts}>
        <Button kind="plain" onClick={onCancel}>
          Cancel
        </Button>
        <Button kind="main" type="submit" disabled={isSaving}>
          {isSaving && <Spinner />}
          Create
        </Button>
      </div>
    </form>
  )
}
