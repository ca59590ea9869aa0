import { useEffect, useRef, useState, type CSSProperties } from 'react'
import { askBrainController } from '#core/ask-brain/index.ts'
import { Popover, Progress } from '#core/ui/index.ts'
import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'
import {
  budgetTier,
  dearestFeature,
  formatCents,
  QUOTA_FEATURE_LABELS,
  WARNING_PCT,
  type BudgetTier,
} from './budget.ts'
import styles from './budget-pill.module.css'

const TINTS: Record<BudgetTier, string> = { over: 'var(--danger)', warn: 'var(--warning)', normal: 'var(--accent)' }

/** Reports each change of the tier, and the first time that the budget runs low. */
function useBudgetTelemetry(snapshot: ManagedQuotaSnapshot | null, pct: number, tier: BudgetTier) {
  const reported = useRef<BudgetTier | null>(null)
  const hasWarned = useRef(false)
  useEffect(() => {
    if (!snapshot) return
    if (reported.current !== tier) askBrainController.quotaPillShown({ pct, tier })
    reported.current = tier
    if (pct < WARNING_PCT || hasWarned.current) return
    hasWarned.current = true
    askBrainController.quotaWarning({ pct, feature: dearestFeature(snapshot.by_feature ?? {}) })
  }, [snapshot, pct, tier])
}

function BudgetDetails({ snapshot, pct, tier }: { snapshot: ManagedQuotaSnapshot; pct: number; tier: BudgetTier }) {
  const features = Object.entries(QUOTA_FEATURE_LABELS) as [keyof ManagedQuotaSnapshot['by_feature'], string][]
  return (
    <div className={styles.details} style={{ '--accent': TINTS[tier] } as CSSProperties}>
      <h2>AI budget this month</h2>
      <p className="number">
        <span>{formatCents(snapshot.spent_cents)} used</span>
        <span>{pct}%</span>
      </p>
      <Progress label="AI budget" part={Math.min(pct, 100) / 100} />
      <p className="hint number">of {formatCents(snapshot.budget_cents!)} budget</p>
      <ul>
        {features.map(([feature, label]) => {
          const used = snapshot.by_feature?.[feature]
          return (
            used && (
              <li key={feature} className="number">
                <span>{label}</span>
                <span className="hint">
                  {used.count} {used.count === 1 ? 'call' : 'calls'}
                </span>
                <span>{formatCents(used.cents)}</span>
              </li>
            )
          )
        })}
      </ul>
      <p className="hint">Resets on the 1st of each month.</p>
    </div>
  )
}

export function AskBrainBudgetPill({ snapshot }: { snapshot: ManagedQuotaSnapshot | null }) {
  const shown = snapshot?.budget_cents == null ? null : snapshot
  const pct = shown?.pct ?? 0
  const tier = budgetTier(pct)
  /** The pill, while the details are open below it. */
  const [opener, setOpener] = useState<HTMLElement | null>(null)
  useBudgetTelemetry(shown, pct, tier)
  if (!shown) return null
  const name = `AI budget: ${pct}% used this month`
  return (
    <>
      <button
        type="button"
        className={`chip number ${styles.pill} ${styles[tier]}`}
        aria-label={name}
        data-tip={name}
        aria-haspopup="dialog"
        aria-expanded={opener !== null}
        onClick={(event) => {
          if (!opener) askBrainController.quotaPillClicked({ pct, tier })
          setOpener(opener ? null : event.currentTarget)
        }}
      >
        AI: {pct}%
      </button>
      {opener && (
        <Popover opener={opener} label="AI budget this month" atEnd onClose={() => setOpener(null)}>
          <BudgetDetails snapshot={shown} pct={pct} tier={tier} />
        </Popover>
      )}
    </>
  )
}
