import { expect, test } from 'vitest'
import { runOAuthLoopback, type OAuthProviderConfig } from './loopback.ts'

const config: OAuthProviderConfig = {
  provider: 'Gmail',
  clientId: 'id',
  authEndpoint: 'https://vendor.example/auth',
  tokenEndpoint: 'http://127.0.0.1:1/token',
  scopes: ['a', 'b'],
  extraAuthParams: { prompt: 'consent' },
}

/** What the browser gets, and how the sign-in ends, when the vendor leads back with this query. */
async function callBack(query: (state: string) => string) {
  let answer: Promise<Response> | undefined
  const error = await runOAuthLoopback(config, async (url) => {
    const { searchParams } = new URL(url)
    const back = searchParams.get('redirect_uri')!
    // Browsers ask for an icon, which must not end the sign-in.
    expect((await fetch(new URL('/favicon.ico', back))).status).toBe(404)
    // Nor must a web page that knows the port.
    for (const guess of ['error=access_denied', 'error=access_denied&state=wrong', 'state=wrong&code=1'])
      expect((await fetch(`${back}?${guess}`)).status).toBe(400)
    answer = fetch(`${back}?${query(searchParams.get('state')!)}`)
    await answer
  }).catch((failure: Error) => failure)
  const page = await answer!
  return [page.status, /<h1>(.*)<\/h1>/.exec(await page.text())?.[1], (error as Error).name, (error as Error).message]
}

test.each<[(state: string) => string, unknown[]]>([
  [
    (state) => `error=access_denied&state=${state}`,
    [200, 'Connection cancelled', 'OAuthError', 'OAuth error: access_denied'],
  ],
  [
    (state) => `error=x&error_description=No+access&state=${state}`,
    [200, 'Connection cancelled', 'OAuthError', 'OAuth error: x (No access)'],
  ],
  [(state) => `state=${state}`, [400, 'Missing code', 'OAuthError', 'No authorization code returned']],
  // The browser's part is done, so the tab can be closed; the caller gets the failure.
  [(state) => `state=${state}&code=1`, [200, 'Connected to Yorv', 'Error', '127.0.0.1:1 could not be reached']],
])('the vendor leads back with %s', async (query, expected) => {
  expect(await callBack(query)).toEqual(expected)
})

test('a browser that does not open ends the sign-in', async () => {
  const noBrowser = () => Promise.reject(new Error('no browser'))
  await expect(runOAuthLoopback(config, noBrowser)).rejects.toThrow('Failed to open browser: no browser')
})
