import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { OnboardingButton, OnboardingHeading, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import './steps.css'

export const FIRST_TASK_PLACEHOLDERS = ['Finish the report', 'Call the dentist', 'Plan the weekend']

interface FirstTasksStepProps {
  onNext(tasks: string[]): void
  onSkip(): void
}

export function FirstTasksStep({ onNext, onSkip }: FirstTasksStepProps) {
  const [texts, setTexts] = useState(FIRST_TASK_PLACEHOLDERS.map(() => ''))
  const fields = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const timer = setTimeout(() => {
      // If the user is already typing into another field, the focus stays there.
      if (!fields.current?.contains(document.activeElement)) fields.current?.querySelector('input')?.focus()
    }, 400)
    return () => clearTimeout(timer)
  }, [])
  const tasks = texts.filter((text) => text.trim())

  function onEnter(event: KeyboardEvent<HTMLInputElement>) {
    // The key may only end a word that an input method puts together.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    const next = event.currentTarget.nextElementSibling
    if (next instanceof HTMLInputElement) next.focus()
    else if (tasks.length) onNext(tasks)
  }
  return (
    <OnboardingStepLayout>
      <OnboardingHeading
        kicker="First task"
        title={
          <>
            Add something <em>to do.</em>
          </>
        }
        text="Add up to three tasks."
      />
      <div className="first-tasks" ref={fields}>
        {texts.map((text, index) => (
          <input
            key={index}
            dir="auto"
            aria-label={`Task ${index + 1}`}
            placeholder={FIRST_TASK_PLACEHOLDERS[index]}
            value={text}
            onChange={(event) => setTexts(texts.with(index, event.target.value))}
            onKeyDown={onEnter}
          />
        ))}
      </div>
      <div className="step-actions">
        <OnboardingButton disabled={!tasks.length} onClick={() => onNext(tasks)}>
          {tasks.length ? `Save ${tasks.length} task${tasks.length > 1 ? 's' : ''}` : 'Add one task'}
        </OnboardingButton>
        <button type="button" className="skip" onClick={onSkip}>
          Skip
        </button>
      </div>
    </OnboardingStepLayout>
  )
}
