import { syncSessionStore } from '#sync/account/index.ts'

type Connection = Pick<
  ReturnType<typeof syncSessionStore.getState>,
  'pendingConnectionReview' | 'connectionSetupStatus' | 'connectionCompletion'
>

/** Whether a connection of a folder was begun and is not done. */
export const hasPendingConnection = (state: Connection = syncSessionStore.getState()): boolean =>
  Boolean(state.pendingConnectionReview ?? state.connectionSetupStatus ?? state.connectionCompletion)

/** Calls back when there is one that wasn't there before. */
export const onPendingConnection = (run: () => void) =>
  syncSessionStore.subscribe((now, before) => {
    if (hasPendingConnection(now) && !hasPendingConnection(before)) run()
  })
