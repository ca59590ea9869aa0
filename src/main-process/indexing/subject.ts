import { join } from 'node:path'
import { DAY_MS } from '#shared/paths/index.ts'
import { registerIndexingHandlers, registerPurgeTasksHandler } from './channels.ts'
import { watchIndexFile } from './catch-up.ts'
import { cleanOrphanedTasks } from './clean-orphaned-tasks.ts'
import type { Context } from './context.ts'
import { createEmbeddingClient, forkEmbeddingProcess } from './embeddings/embedding-client.ts'
import { followTaskSettings } from './follow-task-settings.ts'
import { createIndexing } from './indexing.ts'
import { createTaskBroadcasts } from './task-broadcasts.ts'

/** Loading the model keeps several cores busy, which the first window needs. Until then, searches use only words. */
const MODEL_AFTER_MS = 1500

export function createIndexingSubject(given: Context) {
  const { pages, windows, index, getSetting, getVaultPath, platformDataFolder } = given
  const embeddings = createEmbeddingClient(forkEmbeddingProcess(join(platformDataFolder, 'models')))
  const getExcludedFolders = () => getSetting('files.excludedFolders')
  const indexing = createIndexing({
    index,
    getVaultPath,
    getExcludedFolders,
    getNewNoteName: () => getSetting('files.newNoteName'),
    embeddings,
  })
  indexing.setSemanticSearchEnabled(getSetting('ai.semanticSearch', true))
  registerIndexingHandlers({ ...given, indexing })
  registerPurgeTasksHandler(given)
  // This has to run before any window lists the vault.
  followTaskSettings(index)
  watchIndexFile({
    index,
    tell: (news) => pages.main()?.send('index-full', news),
    isWordIndexSound: indexing.isWordIndexSound,
    renewDamagedChunkWords: indexing.renewDamagedChunkWords,
  })

  let warmUp: NodeJS.Timeout | undefined

  return {
    indexing,
    start: {
      'damaged index'() {
        const { damagedFile } = index
        if (!damagedFile) return
        windows.showMessage(
          'The index was damaged',
          `Your notes are untouched, and their index is being made anew. The old one lies in ${damagedFile}`,
        )
      },
      'orphaned tasks'() {
        void cleanOrphanedTasks(index, ' on startup')
        setInterval(() => void cleanOrphanedTasks(index), DAY_MS).unref()
      },
      'indexing events'() {
        index.setPostReconcileCallback(createTaskBroadcasts(index, pages))
        indexing.setOnIndexingComplete(() => pages.main()?.send('indexing-complete'))
      },
      'embedding model'() {
        if (getSetting('ai.semanticSearch', true))
          warmUp = setTimeout(() => void indexing.warmUpEmbeddings(), MODEL_AFTER_MS)
      },
    },
    stop: {
      embeddings() {
        clearTimeout(warmUp)
        indexing.stopEmbeddingProcess('Application closing')
      },
      'index readers': indexing.closeReaders,
    },
  }
}
