import { limitResponse } from '#shared/limit-response.ts'

/**
 * `fetch` for all requests that carry words of the user or a secret. A redirect is returned, not followed: it could send
 * them to anybody.
 */
export const fetchService: typeof fetch = async (input, init) =>
  limitResponse(await fetch(input, { ...init, redirect: 'manual' }))
