import { join } from 'node:path'
import { DAY_MS } from '#shared/paths/index.ts'
import type { Context } from '../start/context.ts'
import { registerIndexingHandlers, registerPurgeTasksHandler } from './channels.ts'
import { cleanOrphanedTasks } from './clean-orphaned-tasks.ts'
import { createEmbeddingClient, forkEmbeddingProcess } from './embeddings/embedding-client.ts'
import { createIndexing } from './indexing.ts'
import { createTaskBroadcasts } from './task-broadcasts.ts'

type Given = Pick<
  Context,
  'channels' | 'pages' | 'index' | 'getSetting' | 'getVaultPath' | 'assertInsideVault' | 'platformDataFolder'
>

export function createIndexingSubject(given: Given) {
  const { pages, index, getSetting, getVaultPath, platformDataFolder } = given
  const embeddings = createEmbeddingClient(forkEmbeddingProcess(join(platformDataFolder, 'models')))
  const indexing = createIndexing({ index, getVaultPath, embeddings })
  indexing.setSemanticSearchEnabled(getSetting('ai.semanticSearch', true))
  registerIndexingHandlers({ ...given, indexing })
  registerPurgeTasksHandler(given)

  return {
    indexing,
    start: {
      'orphaned tasks'() {
        void cleanOrphanedTasks(index, ' on startup')
        setInterval(() => void cleanOrphanedTasks(index), DAY_MS).unref()
      },
      'indexing events'() {
        index.setPostReconcileCallback(createTaskBroadcasts(index, pages))
        indexing.setOnIndexingComplete(() => pages.main()?.send('indexing-complete'))
      },
      'embedding model'() {
        if (getSetting('ai.semanticSearch', true)) void indexing.warmUpEmbeddings()
      },
    },
    stop: {
      embeddings: () => indexing.stopEmbeddingProcess('Application closing'),
      'index readers': indexing.closeReaders,
    },
  }
}
