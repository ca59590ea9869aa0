import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { isNativeMobile } from '#core/platform/index.ts'
import { OnboardingStepHeader } from '#core/ui/first-run/index.ts'
import { uiController } from '#core/workspace/index.ts'
import { ACCENT_CHOICES, useBackHandler } from '#core/ui/index.ts'
import { FirstRunGround } from '../first-run-ground.tsx'
import { AppearanceStep } from '../steps/appearance-step.tsx'
import { CalendarStep } from '../steps/calendar-step.tsx'
import { CaptureStep } from '../steps/capture-step.tsx'
import { FirstTasksStep } from '../steps/first-tasks-step.tsx'
import { ReadingVaultStep } from '../steps/reading-vault-step.tsx'
import { ReadyStep } from '../steps/ready-step.tsx'
import { StartStep } from '../steps/start-step.tsx'
import { VaultReadyStep } from '../steps/vault-ready-step.tsx'
import { hasPendingConnection, onPendingConnection } from '../sync-connect/pending-connection.ts'
import { SyncConnectStep } from '../sync-connect/sync-connect-step.tsx'
import { createOnboardingWizard, type OnboardingWizard } from './onboarding-wizard.ts'
import { STEP_BEFORE, WIZARD_STEPS, type WizardStep } from './wizard-steps.ts'

const LEAVES_IN = 320

/** A step fades out before the next one comes. */
function Steps({ step, children }: { step: WizardStep; children: ReactNode }) {
  const [shown, setShown] = useState({ step, children })
  const isLeaving = shown.step !== step
  if (!isLeaving && shown.children !== children) setShown({ step, children })
  useEffect(() => {
    if (!isLeaving) return
    const wait = matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : LEAVES_IN
    const timer = setTimeout(() => setShown({ step, children }), wait)
    return () => clearTimeout(timer)
  }, [isLeaving, step, children])
  // The next press of Tab leads into the step, not to the buttons of the window.
  const main = useRef<HTMLElement>(null)
  useEffect(() => main.current?.focus({ preventScroll: true }), [shown.step])
  return (
    <main
      key={shown.step}
      ref={main}
      tabIndex={-1}
      className={isLeaving ? 'leaving' : 'yorv-fade-up'}
      inert={isLeaving}
    >
      {shown.children}
    </main>
  )
}

function StepScreen({ wizard, step }: { wizard: OnboardingWizard; step: WizardStep }) {
  const { stats, theme, accent, firstTasks, firstValueAction, calendarConnected } = useStore(wizard.store)
  switch (step) {
    case 'welcome': {
      const openOwn = () =>
        isNativeMobile()
          ? uiController.showToast('Sync is not set up here.', 'info')
          : void wizard.selectExistingFolder()
      return <StartStep onStartFresh={wizard.startFresh} onSelectFolder={openOwn} />
    }
    case 'mobile-first-value':
      return <CaptureStep onCommit={wizard.commitFirstValue} onSkip={wizard.skipFirstValue} />
    case 'customize':
      return (
        <AppearanceStep
          theme={theme}
          accent={accent}
          onThemeChange={(chosen) => wizard.chooseLook({ theme: chosen })}
          onAccentChange={(chosen) => wizard.chooseLook({ accent: chosen })}
          onNext={wizard.saveAppearance}
        />
      )
    case 'onboard-tasks':
      return <FirstTasksStep onNext={wizard.keepFirstTasks} onSkip={() => wizard.keepFirstTasks([])} />
    case 'onboard-calendar':
      return <CalendarStep onNext={() => wizard.endCalendar(true)} onSkip={() => wizard.endCalendar(false)} />
    case 'ready': {
      const taskCount = firstTasks.length + Number(firstValueAction === 'task')
      return <ReadyStep taskCount={taskCount} calendarConnected={calendarConnected} onEnter={wizard.finishFreshSetup} />
    }
    case 'sync-connect':
      return (
        <SyncConnectStep
          onBack={() => wizard.goTo('welcome')}
          onConnected={wizard.connectSyncFolder}
          onDone={(activation) => void wizard.finishSyncConnect(activation)}
        />
      )
    case 'scanning':
      return <ReadingVaultStep />
    case 'insight':
      return stats && <VaultReadyStep stats={stats} onEnter={wizard.finishExistingVault} />
  }
}

/** Asks for what the first workspace shall be. */
export function Onboarding() {
  const [wizard] = useState(createOnboardingWizard)
  useEffect(() => {
    const connect = () => wizard.goTo('sync-connect')
    if (hasPendingConnection()) connect()
    return onPendingConnection(connect)
  }, [wizard])
  const { step, theme, accent } = useStore(wizard.store)
  const { label, progress } = WIZARD_STEPS[step]
  const before = STEP_BEFORE[step]
  useBackHandler(before !== undefined, () => before && wizard.goTo(before))
  return (
    <FirstRunGround mode={theme} accent={ACCENT_CHOICES.find(({ id }) => id === accent)?.color}>
      <OnboardingStepHeader label={label} progress={progress} />
      <Steps step={step}>
        <StepScreen wizard={wizard} step={step} />
      </Steps>
    </FirstRunGround>
  )
}
