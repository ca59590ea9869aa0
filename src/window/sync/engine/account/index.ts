export { AccountOwner, type AccountContext } from './account-owner.ts'
