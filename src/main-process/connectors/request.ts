const REQUEST_TIMEOUT = 30_000
const SHOWN_CHARACTERS = 200

export const bearer = (accessToken: string) => ({ Authorization: `Bearer ${accessToken}` })

/** Asks a vendor, which may not keep the caller waiting for ever. */
export const ask = (url: string, init: RequestInit): Promise<Response> =>
  fetch(url, { ...init, signal: AbortSignal.timeout(REQUEST_TIMEOUT) })

/** As much of a refusal as an error message can hold. */
export const beginningOf = async (answer: Response): Promise<string> =>
  (await answer.text().catch(() => '')).slice(0, SHOWN_CHARACTERS)
