import { fetchService } from '../fetch-service.ts'

const REQUEST_TIMEOUT = 30_000
const SHOWN_CHARACTERS = 200

export const bearer = (accessToken: string) => ({ Authorization: `Bearer ${accessToken}` })

/** Asks a vendor, which may not keep the caller waiting for ever. */
export async function ask(url: string, init: RequestInit): Promise<Response> {
  try {
    return await fetchService(url, { ...init, signal: AbortSignal.timeout(REQUEST_TIMEOUT) })
  } catch (cause) {
    // Users read this, and "fetch failed" tells them nothing.
    throw new Error(`${new URL(url).host} could not be reached`, { cause })
  }
}

/** Returns the beginning of an error response, short enough for an error message. */
export const beginningOf = async (answer: Response): Promise<string> =>
  (await answer.text().catch(() => '')).slice(0, SHOWN_CHARACTERS)
