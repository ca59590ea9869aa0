export type { AccountLogin } from './account-login.ts'
export { AccountOwner, type AccountContext, type AccountView } from './account-owner.ts'
