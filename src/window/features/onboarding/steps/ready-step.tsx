import { OnboardingButton, OnboardingHeading, OnboardingIcon, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import { Spinner } from '#core/ui/index.ts'
import { useGuarded } from './use-guarded.ts'
import './steps.css'

interface ReadyStepProps {
  taskCount: number
  calendarConnected: boolean
  /** Returns what went wrong, or null. */
  onEnter(): Promise<string | null>
}

export function ReadyStep({ taskCount, calendarConnected, onEnter }: ReadyStepProps) {
  const { isBusy, problem, run } = useGuarded('Yorv could not finish setup. Please try again.')
  const rows = [
    { text: 'Appearance saved', isDone: true },
    { text: taskCount ? `${taskCount} task${taskCount > 1 ? 's' : ''} ready` : 'Tasks skipped', isDone: taskCount > 0 },
    { text: calendarConnected ? 'Calendar connected' : 'Calendar skipped', isDone: calendarConnected },
  ]
  return (
    <OnboardingStepLayout>
      <OnboardingHeading
        kicker="Ready"
        title={
          <>
            You're <em>ready.</em>
          </>
        }
      />
      <ul className="ready-list">
        {rows.map(({ text, isDone }) => (
          <li key={text} className={isDone ? 'done' : ''}>
            <i>{isDone && <OnboardingIcon name="check" size={14} />}</i>
            {text}
          </li>
        ))}
      </ul>
      {problem && <p role="alert">{problem}</p>}
      <div className="step-actions">
        <OnboardingButton disabled={isBusy} onClick={() => void run(onEnter)}>
          {isBusy ? (
            <>
              <Spinner />
              Creating workspace...
            </>
          ) : (
            'Open Yorv'
          )}
        </OnboardingButton>
      </div>
    </OnboardingStepLayout>
  )
}
