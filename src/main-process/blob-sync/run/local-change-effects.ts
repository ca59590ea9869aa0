import type { LocalFileChange, SyncRunEffect } from './types.ts'

export function localChangeEffects(changes: readonly LocalFileChange[]): SyncRunEffect[] {
  return changes.map(({ path, action, source, oldPath }) => {
    switch (action) {
      case 'renamed':
        return { type: 'local-file-renamed', oldPath: oldPath!, path, source: 'remote-pull' }
      case 'added':
        return {
          type: 'local-file-created',
          path,
          source: source === 'conflict_copy' ? 'conflict-copy' : 'remote-pull',
        }
      case 'changed':
        return { type: 'local-file-updated', path, source: source === 'auto_merge' ? 'auto-merge' : 'remote-pull' }
      case 'deleted':
        return { type: 'local-file-deleted', path, source: 'remote-delete' }
    }
  })
}
