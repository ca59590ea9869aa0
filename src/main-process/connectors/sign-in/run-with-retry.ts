interface AccessTokens {
  getAccessToken(): Promise<string>
  forceRefresh(): void
}

/** Once more with a new token when the vendor refuses this one. */
export async function runWithRetry<Output>(
  { getAccessToken, forceRefresh }: AccessTokens,
  isRefusal: (error: unknown) => boolean,
  work: (accessToken: string) => Promise<Output>,
): Promise<Output> {
  const accessToken = await getAccessToken()
  try {
    return await work(accessToken)
  } catch (error) {
    if (!isRefusal(error)) throw error
    forceRefresh()
    return work(await getAccessToken())
  }
}
