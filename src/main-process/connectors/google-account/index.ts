export { createGoogleAccount } from './google-account.ts'
