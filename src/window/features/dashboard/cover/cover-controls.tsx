import { Image, Shuffle, Upload, X } from 'lucide-react'
import { useState } from 'react'
import { imageServiceInstance, isNativeMobile } from '#core/platform/index.ts'
import { useSetting, useThemeInfo } from '#core/settings/index.ts'
import { Button, IconButton } from '#core/ui/index.ts'
import { dashboardController, uiController } from '#core/workspace/index.ts'
import {
  coverGradientCss,
  DASHBOARD_COVER_GRADIENTS,
  imageCover,
  randomCoverGradient,
  resolveDashboardCover,
} from './cover-gradients.ts'
import styles from './cover.module.css'

interface CoverPickerProps {
  current: string
  onGradient(id: string): void
  onUpload(): void
}

function CoverPicker({ current, onGradient, onUpload }: CoverPickerProps) {
  const { isLightTheme } = useThemeInfo()
  return (
    <div className={styles.picker} role="group" aria-label="Cover">
      <h2 className="caption">Gradients</h2>
      <div className={styles.swatches}>
        {DASHBOARD_COVER_GRADIENTS.map((gradient) => (
          <button
            key={gradient.id}
            type="button"
            aria-label={gradient.id}
            aria-pressed={gradient.id === current}
            data-tip={gradient.id}
            style={{ backgroundImage: coverGradientCss(gradient, isLightTheme) }}
            onClick={() => onGradient(gradient.id)}
          />
        ))}
      </div>
      <hr />
      <Button kind="plain" icon={Upload} onClick={onUpload}>
        Upload image
      </Button>
    </div>
  )
}

/** Adds, changes and removes the cover. "Add" and "Remove" stand in the same corner. Visible while the pointer or the focus is near. */
export function DashboardCoverControls() {
  const [setting, setSetting] = useSetting('appearance.dashboardCover')
  const [isPicking, setPicking] = useState(false)
  const cover = resolveDashboardCover(setting)

  function choose(id: string) {
    setSetting(id)
    dashboardController.coverChanged({ type: 'gradient', id })
  }
  async function upload() {
    const chosen = await imageServiceInstance.chooseDashboardCover()
    if (!chosen.success) {
      // Without a text, the user has closed the dialog.
      if ('error' in chosen && chosen.error) uiController.showToast(chosen.error, 'error')
      return
    }
    setSetting(imageCover(chosen.relativePath))
    setPicking(false)
    dashboardController.coverChanged({ type: 'image' })
  }

  if (!cover) {
    if (isNativeMobile()) return null
    const add = () => {
      const { id } = randomCoverGradient()
      setSetting(id)
      dashboardController.coverAdded({ type: 'gradient', id })
    }
    return (
      <Button kind="plain" className={styles.add} icon={Image} onClick={add}>
        Add cover
      </Button>
    )
  }
  const remove = () => {
    setSetting('')
    setPicking(false)
    dashboardController.coverRemoved()
  }
  return (
    <div
      className={styles.strip}
      onPointerLeave={() => setPicking(false)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || !isPicking) return
        event.stopPropagation()
        setPicking(false)
      }}
    >
      <div className={styles.controls}>
        <Button kind="plain" icon={Image} aria-expanded={isPicking} onClick={() => setPicking(!isPicking)}>
          Change cover
        </Button>
        <IconButton
          icon={Shuffle}
          label="Random gradient"
          data-repeats
          onClick={() => choose(randomCoverGradient(cover.id).id)}
        />
        <IconButton icon={X} label="Remove cover" onClick={remove} />
      </div>
      {isPicking && (
        <CoverPicker
          current={cover.id}
          onUpload={() => void upload()}
          onGradient={(id) => {
            choose(id)
            setPicking(false)
          }}
        />
      )}
    </div>
  )
}
