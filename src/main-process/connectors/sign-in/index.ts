export { createAccessTokens, type RenewableConnection } from './access-tokens.ts'
export { NotConnectedError, OAuthError, RefreshTokenError } from './errors.ts'
export { runOAuthLoopback, type OAuthProviderConfig } from './loopback.ts'
export { postForm, refreshOAuthToken, type OAuthClient, type OAuthTokenResult } from './token-requests.ts'
