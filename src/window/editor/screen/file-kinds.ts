const endsWith = (suffixes: readonly string[]) => (path: string) => {
  const lower = path.toLowerCase()
  return suffixes.some((suffix) => lower.endsWith(suffix))
}

export const isImagePath = endsWith(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.bmp', '.ico'])
export const isPdfPath = endsWith(['.pdf'])
export const isVideoPath = endsWith(['.mp4', '.mov', '.m4v', '.mkv', '.avi'])
