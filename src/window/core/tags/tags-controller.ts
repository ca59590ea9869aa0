import type { AutoTagCount, AutoTagRow, ManualTagCount } from '#shared/database/index.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'
import type { rewriteNote } from '../note-files/rewrite-note.ts'
import { appStore } from '../workspace/app-store.ts'
import { uiController } from '../workspace/ui-controller.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { tagService } from './tag-service.ts'
import { createNewestOnly } from '../lib/newest-only.ts'
import { throttledReload } from '../lib/throttled-reload.ts'
import { trackEvent, type TrackEvent } from '../telemetry/track-event.ts'

/** The fields of the workspace store that this controller keeps. */
export interface TagsState {
  vaultPath: string | null
  tags: ManualTagCount[]
  allAutoTags: AutoTagCount[]
  /** The suggested tags of the open note. */
  autoTags: AutoTagRow[]
  /** The tag whose notes the sidebar lists. */
  activeTag: string | null
  tagNotePaths: string[]
  currentView: 'files'
}

export interface TagsControllerOptions {
  db: RuntimeDatabase
  store: {
    getState(): Pick<TagsState, 'vaultPath' | 'activeTag' | 'tagNotePaths'>
    setState(changed: Partial<TagsState>): void
  }
  setSidebarCollapsed(collapsed: boolean): unknown
  track?: TrackEvent
}

/** Counting all tags reads every note's, so it never happens more often. */
const RELOAD_INTERVAL_MS = 2000

/** Only the newest call may show its result, even if another controller made it. */
const startTagLookup = createNewestOnly()
const startSuggestionLoad = createNewestOnly()

export function createTagsController({ db, store, setSidebarCollapsed, track = trackEvent }: TagsControllerOptions) {
  const logged = async (operation: string, work: () => Promise<void>, isCurrent = () => true) => {
    try {
      await work()
    } catch (error) {
      if (isCurrent()) console.error(`[tagsController] ${operation} failed:`, error)
    }
  }

  /** In a large vault, the tags may only be counted once another vault is open. */
  async function inThisVault<Answer>(counting: Promise<Answer>, show: (answer: Answer) => void): Promise<void> {
    const { vaultPath } = store.getState()
    const answer = await counting
    if (store.getState().vaultPath === vaultPath) show(answer)
  }

  async function listTaggedNotes(tag: string): Promise<void> {
    const isCurrent = startTagLookup()
    await logged(
      'setActiveTag',
      async () => {
        const { manual, auto } = await controller.notePathsForTag(tag)
        const paths = [...new Set([...manual, ...auto])]
        const { activeTag, tagNotePaths } = store.getState()
        const isSame = paths.length === tagNotePaths.length && paths.every((path, at) => path === tagNotePaths[at])
        if (isCurrent() && activeTag === tag && !isSame) store.setState({ tagNotePaths: paths })
      },
      isCurrent,
    )
  }

  async function followActiveTag(): Promise<void> {
    const { activeTag } = store.getState()
    if (activeTag) await listTaggedNotes(activeTag)
  }

  /** The note whose suggestions are shown. */
  let openNote: string | null = null

  const controller = {
    loadTags: () =>
      logged('loadTags', () => inThisVault(tagService.loadManualTags(db), (tags) => store.setState({ tags }))),
    loadAllAutoTags: () =>
      logged('loadAllAutoTags', () =>
        inThisVault(tagService.loadAllAutoTags(db), (allAutoTags) => store.setState({ allAutoTags })),
      ),

    /** Call this after files have changed. Several changes in a row count the tags only once. */
    refreshSoon: (): void => reload.request(),

    notePathsForTag: (tag: string) => tagService.notePathsForTag(db, tag),

    async setActiveTag(tag: string | null): Promise<void> {
      if (!tag) return store.setState({ activeTag: null, tagNotePaths: [] })
      track('tag_clicked')
      setSidebarCollapsed(false)
      // The sidebar follows the change, so the same tag chosen again has to be one, too.
      store.setState({ activeTag: null })
      store.setState({ activeTag: tag, currentView: 'files' })
      await listTaggedNotes(tag)
    },

    async loadAutoTagsForNote(path: string): Promise<void> {
      openNote = path
      const isCurrent = startSuggestionLoad()
      await logged(
        'loadAutoTagsForNote',
        async () => {
          const autoTags = await tagService.autoTagsForNote(db, path)
          if (isCurrent()) store.setState({ autoTags })
        },
        isCurrent,
      )
    },

    async confirmAutoTag(path: string, tag: string, rewrite: typeof rewriteNote): Promise<void> {
      await tagService.confirmAutoTag(db, path, tag, rewrite)
      track('auto_tag_confirmed')
      await controller.loadAutoTagsForNote(openNote ?? path)
      await controller.loadTags()
      await controller.loadAllAutoTags()
    },

    async rejectAutoTag(path: string, tag: string): Promise<void> {
      await tagService.rejectAutoTag(db, path, tag)
      track('auto_tag_rejected')
      await controller.loadAutoTagsForNote(openNote ?? path)
      await controller.loadAllAutoTags()
    },

    getTagsSince: (time: number) => tagService.getTagsSince(db, time),
    getResurfacingTags: (recentSince: number, pastBefore: number) =>
      tagService.getResurfacingTags(db, recentSince, pastBefore),
    removeTagsForNote: (path: string) => tagService.removeTagsForNote(db, path),
  }
  const reload = throttledReload(
    () =>
      Promise.all([
        controller.loadTags(),
        controller.loadAllAutoTags(),
        followActiveTag(),
        openNote && controller.loadAutoTagsForNote(openNote),
      ]),
    {
      every: RELOAD_INTERVAL_MS,
    },
  )
  return controller
}

const { db } = getRuntimeAdapters()

export const tagsController = createTagsController({
  db,
  store: appStore,
  setSidebarCollapsed: uiController.setSidebarCollapsed,
})
