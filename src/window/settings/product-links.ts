/** Where the product lives on the web. Names under "example" are reserved, so nobody else can answer there. */
export const PRODUCT_LINKS = {
  website: 'https://yorv.example/?utm_source=yorv&utm_medium=settings&utm_campaign=footer',
  documentation: 'https://docs.yorv.example/',
  reddit: 'https://yorv.example/community/reddit',
  discord: 'https://yorv.example/community/discord',
} as const

export const documentationHost = new URL(PRODUCT_LINKS.documentation).host
