import type { CronActionResult } from '#shared/channels/index.ts'
import { dailyNotesFolderName } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type { ActionContext } from './action-context.ts'

const failed = (error: string): CronActionResult => ({ success: false, error })

/** What schedules can do. An action never throws: its failure is stored with the schedule. */
export function createActionRunner(context: ActionContext) {
  const { getMainSetting } = context

  async function notify(...notification: Parameters<ActionContext['sendNotification']>): Promise<void> {
    if (!getMainSetting('automations.notifyOnRun')) return
    await context.sendNotification(...notification).catch((error: unknown) => {
      console.warn('[CronScheduler] Notification failed:', error)
    })
  }

  async function createDailyNote(): Promise<CronActionResult> {
    const vault = context.getVaultPath()
    if (!vault) return failed('No vault open')
    const note = await context.createDailyNote(vault, 0, {
      folder: dailyNotesFolderName(getMainSetting('dailyNotes.folder')),
      dateFormat: getMainSetting('dailyNotes.dateFormat'),
      templateFile: getMainSetting('dailyNotes.templateFile'),
    })
    if (!note.success) return failed(note.error ?? 'Could not create the daily note')
    if (!note.created) return { success: true, summary: 'Daily note already exists' }
    const { path } = note
    await notify('Daily Note Created', "Today's daily note is ready", () => {
      // The user may have opened another vault since then.
      if (context.getVaultPath() === vault) context.sendWhenReady('open-note-request', path)
    })
    return { success: true, summary: `Created daily note: ${note.path}` }
  }

  async function generateBrief(): Promise<CronActionResult> {
    if (!(await context.generateWeeklyDigest())) return failed('Could not generate brief')
    await notify('AI Brief Ready', 'Your knowledge brief has been generated', () =>
      context.sendWhenReady('notification-show-digest'),
    )
    return { success: true, summary: 'Brief generated successfully' }
  }

  async function tagNotes(): Promise<CronActionResult> {
    const notes = await context.getUntaggedNotes()
    let count = 0
    for (const { path, title, content } of notes) {
      try {
        context.runAutoTagging(path, title, content)
        count++
      } catch (error) {
        console.warn('[cronScheduler] failed to auto-tag note in batch; continuing', error)
      }
    }
    if (count > 0) await notify('Auto-Tagging Complete', `Tagged ${count} note${count > 1 ? 's' : ''}`)
    return { success: true, summary: `Tagged ${count} of ${notes.length} notes` }
  }

  const actions = new Map<string, (options: unknown) => Promise<CronActionResult>>([
    ['create_daily_note', createDailyNote],
    ['ai_brief', generateBrief],
    ['auto_tag', tagNotes],
  ])

  return async function executeAction(type: string, options: unknown): Promise<CronActionResult> {
    try {
      return (await actions.get(type)?.(options)) ?? failed(`Unknown action type: ${type}`)
    } catch (error) {
      return failed(errorText(error))
    }
  }
}
