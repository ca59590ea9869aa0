import { hasRandomWord, normalizeUrl, parseVideoLink } from '#shared/urls/index.ts'
import type { ChannelRegistry } from '../channels/index.ts'
import { assertPublicUrlTarget, fetchPublicUrl } from './public-fetch.ts'
import { fetchUrlMetadata } from './url-metadata.ts'

const LONGEST_URL = 2048

export function registerUrlMetadataHandler({ channels }: { channels: ChannelRegistry }): void {
  channels.handle('lookup-url-metadata', async (_page, given) => {
    const url = typeof given === 'string' && given.length <= LONGEST_URL ? normalizeUrl(given) : null
    if (!url) throw new Error('Invalid URL metadata request')
    // Such a link may work only once, and then it must be left for its reader.
    if (hasRandomWord(url) && !parseVideoLink(url)) throw new Error('The link may work only once')
    try {
      await assertPublicUrlTarget(url)
    } catch (error) {
      // A refused address is an error. If only its name can't be resolved now, the link still gets the metadata that is
      // known without the page.
      if ((error as NodeJS.ErrnoException).code) return fetchUrlMetadata(url)
      throw error
    }
    return fetchUrlMetadata(url, { fetchImpl: fetchPublicUrl })
  })
}
