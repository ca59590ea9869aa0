import { registerFeatureService } from '#core/registry/feature-services.ts'
import { registerWindowService } from '#core/registry/window-services.ts'

const account = () => import('./account/index.ts')
const session = async () => (await account()).syncSessionStore.getState()

registerWindowService(async () => (await account()).followSyncLifecycle())

// Links of the program may arrive before anything of sync is loaded.
registerFeatureService('account-session', {
  completeConfirmation: async () => (await session()).completeConfirmation(),
  setPasswordResetToken: async (token) => (await session()).setPasswordResetToken(token),
  fetchAccount: async () => (await session()).fetchAccount(),
})
