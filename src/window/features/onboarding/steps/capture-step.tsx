import { useEffect, useRef, useState } from 'react'
import { isNativeMobile } from '#core/platform/index.ts'
import { OnboardingButton, OnboardingHeading, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import { useIsMobile } from '#core/ui/index.ts'
import { useGuarded } from './use-guarded.ts'
import './steps.css'

const KINDS = {
  note: { label: 'Note', placeholder: 'Write something you want to remember...', save: 'Save note' },
  task: { label: 'Task', placeholder: 'Add something to do...', save: 'Save task' },
} as const

type Kind = keyof typeof KINDS

interface CaptureStepProps {
  /** Both functions return an error message, or null. */
  onCommit(kind: Kind, text: string): Promise<string | null>
  onSkip(): Promise<string | null>
}

export function CaptureStep({ onCommit, onSkip }: CaptureStepProps) {
  const [kind, setKind] = useState<Kind>('note')
  const [text, setText] = useState('')
  const field = useRef<HTMLTextAreaElement>(null)
  const isNarrow = useIsMobile()
  const { isBusy, problem, run } = useGuarded(
    'Yorv could not finish setup. Your text is still here, so you can try again.',
  )
  useEffect(() => {
    // A keyboard on the screen would hide what is asked.
    if (isNativeMobile()) return
    const timer = setTimeout(() => field.current?.focus(), 350)
    return () => clearTimeout(timer)
  }, [])
  const trimmed = text.trim()
  return (
    <OnboardingStepLayout>
      <OnboardingHeading
        kicker="Start here"
        title={
          <>
            Capture <em>one thing.</em>
          </>
        }
        text="Save a note or task."
      />
      <div className="onboarding-capture">
        <div className="onboarding-kinds" role="group" aria-label="Save as">
          {(Object.keys(KINDS) as Kind[]).map((one) => (
            <button key={one} type="button" aria-pressed={kind === one} onClick={() => setKind(one)}>
              {KINDS[one].label}
            </button>
          ))}
        </div>
        <textarea
          ref={field}
          dir="auto"
          aria-label="What do you want to capture?"
          placeholder={KINDS[kind].placeholder}
          rows={isNarrow ? 3 : 4}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        {problem && <p role="alert">{problem}</p>}
      </div>
      <div className="step-actions">
        <OnboardingButton disabled={isBusy || !trimmed} onClick={() => void run(() => onCommit(kind, trimmed))}>
          {isBusy ? 'Saving...' : KINDS[kind].save}
        </OnboardingButton>
        <button type="button" className="skip" disabled={isBusy} onClick={() => void run(onSkip)}>
          Skip
        </button>
      </div>
    </OnboardingStepLayout>
  )
}
