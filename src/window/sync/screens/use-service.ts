import { syncSessionStore } from '../account/index.ts'

/** Whether there is a service to sign in to. A stored session keeps its own. */
export const useHasService = () =>
  syncSessionStore(({ hydrated, serviceOrigin, session }) => !hydrated || Boolean(serviceOrigin || session))
