import { DatabaseZap, Download, Rocket, RotateCcw, Upload } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { confirmAction, Row, Spinner } from '#core/ui/index.ts'

const fileName = 'yorv-settings.json'

function exportToFile() {
  const url = URL.createObjectURL(new Blob([settingsService.exportSettings()], { type: 'application/json' }))
  const link = document.createElement('a')
  link.href = url
  link.download = fileName
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), 1000)
}

function chooseFile(): Promise<File | undefined> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = '.json'
  return new Promise((resolve) => {
    input.onchange = () => resolve(input.files?.[0])
    input.oncancel = () => resolve(undefined)
    input.click()
  })
}

/** Appears after the user has tapped the version several times. */
export function DeveloperTools({ onClose }: { onClose(): void }) {
  const { t } = useTranslation('settings')
  const [isReindexing, setReindexing] = useState(false)

  async function importFromFile() {
    const file = await chooseFile()
    if (file && !settingsService.importSettings(await file.text()))
      alert(t('importFailed', 'Failed to import settings. Please check the file format.'))
  }
  async function reindex() {
    setReindexing(true)
    try {
      // Done, the window starts anew, and the mark stays until then.
      if (await settingsService.forceReindexSearch()) return
    } catch (error) {
      console.error('[Settings] Re-index error:', error)
    }
    setReindexing(false)
  }
  async function resetAll() {
    const question = {
      title: t('resetAllTitle', 'Reset All Settings?'),
      text: t('resetAllMessage', 'This will reset all settings to their default values. This cannot be undone.'),
      action: t('resetAll', 'Reset All'),
      cancel: t('cancel', 'Cancel'),
      danger: true,
      clickAway: true,
    }
    if (await confirmAction(question)) settingsService.resetAll()
  }
  function returnToLaunch() {
    appStore.setState({ onboardingComplete: false })
    onClose()
  }
  return (
    <div className="developer">
      <Row icon={Download} onClick={exportToFile}>
        {t('export', 'Export')}
      </Row>
      <Row icon={Upload} onClick={() => void importFromFile()}>
        {t('import', 'Import')}
      </Row>
      <Row icon={isReindexing ? undefined : DatabaseZap} disabled={isReindexing} onClick={() => void reindex()}>
        {isReindexing && <Spinner />}
        {isReindexing ? t('reindexing', 'Re-indexing...') : t('forceReindex', 'Force Re-index')}
      </Row>
      <Row icon={Rocket} onClick={returnToLaunch}>
        {t('returnToLaunch', 'Return to Launch Screen')}
      </Row>
      <Row icon={RotateCcw} className="danger" onClick={() => void resetAll()}>
        {t('resetAll', 'Reset All')}
      </Row>
    </div>
  )
}
