import { Check, CircleCheck, Download, Pause, Trash } from 'lucide-react'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { Button, Icon, IconButton, Progress, Spinner, Switch } from '#core/ui/index.ts'
import type { SuggestionTier } from '#shared/channels/local-models.ts'
import { LOCAL_SUGGESTION_MODEL_TIERS, LOCAL_SUGGESTION_MODELS } from './model-tiers.ts'
import { useSuggestionModels } from './use-suggestion-models.ts'
import './local-models.css'

interface LocalSuggestionModelCardProps {
  enabled: boolean
  onChange(enabled: boolean): void
}

/** Returns the size in whole megabytes, for the user. */
const megabytes = (bytes: number) => Math.ceil(bytes / 1_000_000)

/** Suggestions while writing, from a model that runs on this computer. */
export function LocalSuggestionModelCard({ enabled, onChange }: LocalSuggestionModelCardProps) {
  const models = useSuggestionModels(onChange)
  const { status, progress, downloadingTier, busyTier, isRemoving, isHardwareBusy } = models
  const isInstalled = (tier: SuggestionTier) =>
    status?.models.some((model) => model.tier === tier && model.installed) ?? false
  const hasAny = LOCAL_SUGGESTION_MODEL_TIERS.some(isInstalled)
  const isBusy = downloadingTier !== null || isRemoving || isHardwareBusy
  const hardware = status?.runtime?.available ? status.runtime : null

  function toggle() {
    if (!status?.selectedTier) return
    onChange(!enabled)
    trackEvent(enabled ? 'local_suggestions_disabled' : 'local_suggestions_enabled')
  }
  function control(tier: SuggestionTier) {
    const { label } = LOCAL_SUGGESTION_MODELS[tier]
    if (downloadingTier === tier)
      return (
        <Button kind="plain" icon={Pause} onClick={() => void models.pause()}>
          Pause
        </Button>
      )
    if (status?.selectedTier === tier)
      return (
        <span className="state" aria-label={`${label} model selected`}>
          <Icon of={Check} />
          Selected
        </span>
      )
    if (busyTier === tier) return <Spinner />
    return isInstalled(tier) ? (
      <Button
        kind="plain"
        disabled={isBusy}
        aria-label={`Select ${label} model`}
        onClick={() => void models.select(tier)}
      >
        Select
      </Button>
    ) : (
      <Button
        kind="plain"
        icon={Download}
        disabled={isBusy}
        aria-label={`Download ${label} model`}
        onClick={() => void models.download(tier)}
      >
        Download
      </Button>
    )
  }

  return (
    <div className="suggestion-models">
      <header>
        <div>
          <b>Yorv Local</b>
          {status?.selectedTier && <Icon of={CircleCheck} className="ok" />}
          <small>Choose the local model for this device.</small>
        </div>
        {hasAny && (
          <>
            {isRemoving ? (
              <Spinner />
            ) : (
              <IconButton
                icon={Trash}
                label="Remove downloaded local suggestion models"
                disabled={isBusy}
                onClick={() => void models.removeAll()}
              />
            )}
            <Switch
              label={enabled ? 'Disable local suggestions' : 'Enable local suggestions'}
              checked={enabled}
              onChange={toggle}
            />
          </>
        )}
      </header>
      {!hasAny && hardware && hardware.state !== 'ready' && (
        <p className="models-note">
          First setup also downloads {megabytes(hardware.sizeBytes)} MB of hardware support, which stays installed
          across app updates.
        </p>
      )}
      <div className="local-models">
        {LOCAL_SUGGESTION_MODEL_TIERS.map((tier) => {
          const { label, detail, description } = LOCAL_SUGGESTION_MODELS[tier]
          const isSelected = status?.selectedTier === tier
          return (
            <div key={tier} className={`local-model ${isSelected ? 'chosen' : ''}`}>
              <div className="about">
                <span>
                  <b>{label}</b>
                  {isInstalled(tier) && !isSelected && <small>Downloaded</small>}
                </span>
                <small>{description}</small>
                <small>{detail}</small>
              </div>
              {control(tier)}
              {downloadingTier === tier && (
                <>
                  <small className="what">
                    {progress?.file ?? 'Preparing model...'}{' '}
                    <span className="number">{Math.round(progress?.percent ?? 0)}%</span>
                  </small>
                  <Progress label={`${label} model`} part={(progress?.percent ?? 0) / 100} />
                </>
              )}
            </div>
          )
        })}
      </div>
      {hasAny && hardware && (
        <div className="hardware">
          {isHardwareBusy ? (
            <>
              <span>Preparing faster suggestions: {Math.round(models.hardwarePercent)}%</span>
              <Button kind="plain" icon={Pause} onClick={() => void models.pause()}>
                Pause
              </Button>
            </>
          ) : hardware.state === 'ready' ? (
            hardware.error || 'Hardware support is ready and stays installed across app updates.'
          ) : (
            <>
              <span>
                {hardware.error || 'Suggestions can run on your CPU. Download hardware support for faster suggestions.'}
              </span>
              <Button
                disabled={downloadingTier !== null || isRemoving}
                onClick={() => void models.downloadHardwareSupport()}
              >
                Download hardware support ({megabytes(hardware.sizeBytes)} MB)
              </Button>
            </>
          )}
        </div>
      )}
      <p className="models-note">
        Suggestions run on this device through llama.cpp. Note text is never sent to a model service. Tab accepts one
        word, Cmd/Ctrl+Enter accepts all, and Esc dismisses.
      </p>
      {models.message && (
        <p className="models-note warning" role="status">
          {models.message}
        </p>
      )}
    </div>
  )
}
