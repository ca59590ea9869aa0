import { useCallback, useEffect, useState } from 'react'
import { onboardingExperiment } from '#core/telemetry/index.ts'
import { vaultController } from '#core/vault/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { OnboardingButton } from '#core/ui/first-run/index.ts'
import { FirstRunGround } from './first-run-ground.tsx'
import { getStartedGuide } from './guide/get-started-guide.ts'
import { hasPendingConnection } from './sync-connect/pending-connection.ts'
import { Onboarding } from './wizard/onboarding.tsx'

/** New users get a note at once. All others are asked where their notes are. */
function chooseStart() {
  if (isNativeMobile() || hasPendingConnection() || onboardingExperiment.read()?.ready) return null
  const { onboardingComplete, vaultPath, recentVaults } = appStore.getState()
  const isNew = vaultController.canCreateFreshVault() && !onboardingComplete && !vaultPath && !recentVaults.length
  return onboardingExperiment.enroll(isNew)
}

function FirstWorkspace({ onGiveUp }: { onGiveUp(): void }) {
  const [failure, setFailure] = useState<string | null>(null)
  const prepare = useCallback(() => {
    getStartedGuide.start().catch((error: unknown) => {
      console.error('[Onboarding] Could not prepare the workspace:', error)
      setFailure(error instanceof Error ? error.message : 'Could not prepare your workspace. Please retry.')
    })
  }, [])
  useEffect(prepare, [prepare])
  const tryAgain = () => {
    setFailure(null)
    prepare()
  }
  return (
    <FirstRunGround>
      <div className="first-workspace">
        <p role="status" className={failure ? '' : 'waiting'}>
          {failure ?? 'Preparing your first note...'}
        </p>
        {failure && (
          <div className="step-actions">
            <OnboardingButton onClick={tryAgain}>Try again</OnboardingButton>
            <OnboardingButton kind="secondary" onClick={onGiveUp}>
              Choose a workspace
            </OnboardingButton>
          </div>
        )}
      </div>
    </FirstRunGround>
  )
}

/** Leads somebody without a vault into one. */
export default function OnboardingGate() {
  const [variant] = useState(chooseStart)
  const [hasGivenUp, setGivenUp] = useState(false)
  useEffect(() => {
    if (variant === 'control') onboardingExperiment.exposed('welcome')
  }, [variant])

  function giveUp() {
    onboardingExperiment.fallback()
    setGivenUp(true)
  }
  return variant === 'editor_first' && !hasGivenUp ? <FirstWorkspace onGiveUp={giveUp} /> : <Onboarding />
}
