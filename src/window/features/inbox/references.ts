/** The last part of an address or path as its reader would write it. */
export function lastSegment(reference: string): string {
  const path = reference.replace(/#[^]*/, '').replace(/\?[^]*/, '')
  const last = path.split(/[/\\]/).findLast(Boolean) ?? ''
  try {
    return decodeURIComponent(last)
  } catch {
    return last
  }
}

/** Whether an image is named by an address, not by a path. */
export const isAddress = (reference: string): boolean => /^(?:https?:\/\/|yorv-asset:\/\/|data:)/i.test(reference)
