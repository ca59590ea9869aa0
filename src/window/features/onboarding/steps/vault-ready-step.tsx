import { OnboardingButton, OnboardingStepLayout } from '#core/ui/first-run/index.ts'
import type { VaultPreviewStats } from '../vault-preview.ts'
import './steps.css'

const numbers = new Intl.NumberFormat()

interface VaultReadyStepProps {
  stats: VaultPreviewStats
  onEnter(): void
}

export function VaultReadyStep({ stats, onEnter }: VaultReadyStepProps) {
  const { totalNotes, totalFolders, oldestNote } = stats
  const tiles = [
    [stats.activeNotes7d, 'Active this week'],
    [stats.actionItems7d, 'Action items'],
    [stats.wikilinkCount, 'Wikilinks'],
    [stats.tagCount, 'Tags'],
  ] as const
  return (
    <OnboardingStepLayout>
      <div className="vault-ready">
        <span className="vault-badge">Vault ready</span>
        <h1>
          {numbers.format(totalNotes)} {totalNotes === 1 ? 'note' : 'notes'} indexed
        </h1>
        <p>
          {totalFolders} {totalFolders === 1 ? 'folder' : 'folders'}
          {oldestNote && `, dating back to ${oldestNote.created.getFullYear()}`}
        </p>
      </div>
      <dl className="onboarding-tiles">
        {tiles.map(([count, label]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{numbers.format(count)}</dd>
          </div>
        ))}
      </dl>
      <div className="step-actions">
        <OnboardingButton onClick={onEnter}>Open dashboard</OnboardingButton>
      </div>
    </OnboardingStepLayout>
  )
}
