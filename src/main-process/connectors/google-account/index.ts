export { createGoogleAccount, type GoogleAccount, type GoogleAccountStatus } from './google-account.ts'
