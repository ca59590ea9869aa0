import { useEffect, useState } from 'react'
import { useTranslation } from '#core/language/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import type { EmbeddingStatus } from '#shared/channels/assistant.ts'

const POLL_MS = 2000
const numbers = new Intl.NumberFormat()

/** Tells what search by meaning is doing, or why it can't. */
export function SemanticSearchStatus() {
  const { t } = useTranslation('settings')
  const [status, setStatus] = useState<EmbeddingStatus>()

  useEffect(() => {
    let timer = 0
    let isShown = true
    async function refresh() {
      // The last state stays until there is an answer.
      const answer = await findAppBridge()
        ?.getEmbeddingStatus?.()
        .catch(() => undefined)
      if (!isShown) return
      if (answer) setStatus(answer)
      timer = window.setTimeout(refresh, POLL_MS)
    }
    void refresh()
    return () => {
      isShown = false
      clearTimeout(timer)
    }
  }, [])

  function describe({ failure, isDownloading, modelReady, totalNotes, waitingNotes }: EmbeddingStatus): string {
    if (failure) return t('semanticSearchFailed', 'Not available: {{reason}}', { reason: failure })
    if (isDownloading) return t('semanticSearchDownloading', 'Downloading the model')
    if (!modelReady) return ''
    if (!waitingNotes) return t('semanticSearchReady', 'Ready')
    return t('semanticSearchReading', 'Reading notes: {{done}} of {{total}}', {
      done: numbers.format(Math.max(0, totalNotes - waitingNotes)),
      total: numbers.format(totalNotes),
    })
  }
  return <small className={`state ${status?.failure ? 'failed' : ''}`}>{status && describe(status)}</small>
}
