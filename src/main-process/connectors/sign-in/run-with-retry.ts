interface AccessTokens {
  getAccessToken(): Promise<string>
  forceRefresh(): void
}

/** Repeats the work with a new token if the service refuses the current one. */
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
