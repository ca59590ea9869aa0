export { createGoogleAccount, type GoogleAccount } from './google-account.ts'
