/** "https://sync.example", maybe with a port, and nothing else: keys and tokens are sent there. */
export function isServiceOrigin(text: string): boolean {
  try {
    const url = new URL(text)
    return url.protocol === 'https:' && url.origin === text
  } catch {
    return false
  }
}
