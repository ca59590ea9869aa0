import { useEffect, useEffectEvent, useState } from 'react'
import { createNewestOnly } from '#core/lib/index.ts'
import { tellOfOpenFiles } from '#core/notes/index.ts'
import { readingTime } from '#core/ui/parts/toast.tsx'
import { refreshBus } from '#core/vault/index.ts'
import type { NoteAttachment } from '#shared/channels/attachments.ts'
import { errorText } from '#shared/result.ts'
import { attachmentsService } from './attachments-service.ts'

export interface Feedback {
  type: 'success' | 'error'
  message: string
}

const FAILED = 'Attachment failed'

/** The attachments of one note, and what can be done with them. */
export function useAttachments(notePath: string, onFeedback?: () => void, onChange?: () => void) {
  const [attachments, setAttachments] = useState<NoteAttachment[] | null>(null)
  /** The number of choices and drops whose files are being copied. */
  const [running, setRunning] = useState(0)
  const [feedback, setFeedback] = useState<Feedback | null>(null)

  const tellAdded = useEffectEvent((message: string) => tell('success', message))
  useEffect(() => {
    const startList = createNewestOnly()
    const load = () => {
      const isCurrent = startList()
      attachmentsService.list(notePath).then(
        (found) => isCurrent() && setAttachments(found),
        // What was listed before stays.
        () => isCurrent() && setAttachments((before) => before ?? []),
      )
      return false
    }
    load()
    const stopRefresh = refreshBus.subscribe(load)
    const stopAnnounced = attachmentsService.onAnnounced((changed, message) => {
      if (changed !== notePath) return false
      load()
      tellAdded(message)
      return true
    })
    return () => {
      startList()
      stopRefresh()
      stopAnnounced()
    }
  }, [notePath])

  useEffect(() => {
    if (!feedback) return
    const timer = setTimeout(() => setFeedback(null), readingTime(feedback.message))
    return () => clearTimeout(timer)
  }, [feedback])

  function tell(type: Feedback['type'], message: string) {
    setFeedback({ type, message })
    onFeedback?.()
  }
  function change(edit: (before: NoteAttachment[]) => NoteAttachment[]) {
    setAttachments((before) => edit(before ?? []))
    onChange?.()
  }
  function added(attachment: NoteAttachment) {
    change((before) => [attachment, ...before])
    tellOfOpenFiles(notePath)
  }

  async function choose() {
    if (running) return
    setRunning((count) => count + 1)
    try {
      const answer = await attachmentsService.chooseAndAdd(notePath)
      if (answer.success) {
        added(answer.attachment)
        tell('success', `Attached ${answer.attachment.file_name}`)
      } else if (!answer.cancelled) tell('error', answer.error || FAILED)
    } catch (error) {
      tell('error', errorText(error) || FAILED)
    }
    setRunning((count) => count - 1)
  }

  async function drop(files: readonly File[]) {
    if (!files.length) return
    setRunning((before) => before + 1)
    let count = 0
    const failures: { name: string; error: string }[] = []
    for (const file of files) {
      const answer = await attachmentsService
        .addDroppedFile(notePath, file)
        .catch((error) => ({ success: false, error: errorText(error) }) as const)
      if (answer.success) {
        added(answer.attachment)
        count++
      } else failures.push({ name: file.name, error: answer.error || FAILED })
    }
    const done = count === 1 ? 'Attached 1 file' : `Attached ${count} files`
    const failed = failures.map(({ name, error }) => `${name}: ${error}`).join('. ')
    if (!failed) tell('success', done)
    else if (count) tell('error', `${done}, but not ${failed}`)
    else tell('error', files.length > 1 ? failed : failures[0]!.error)
    setRunning((before) => before - 1)
  }

  async function remove(attachment: NoteAttachment) {
    try {
      if (await attachmentsService.remove(attachment))
        change((before) => before.filter(({ id }) => id !== attachment.id))
    } catch (error) {
      tell('error', `Could not remove ${attachment.file_name}: ${errorText(error) || 'unknown error'}`)
    }
  }

  return { attachments, isBusy: running > 0, feedback, choose, drop, remove }
}
