/** Files that a page could run as active content; refused whatever they hold. */
const executable = new Set(['html', 'htm', 'xhtml', 'shtml', 'js', 'mjs', 'cjs', 'svg', 'svgz'])

const types: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  // Voice recordings; the format has no name of its own for sound.
  webm: 'audio/webm',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  mp3: 'audio/mpeg',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  wav: 'audio/wav',
  flac: 'audio/flac',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  mkv: 'video/x-matroska',
  avi: 'video/x-msvideo',
  pdf: 'application/pdf',
}

/** Also returns the extension of a file without any other name, such as ".svg". */
const extensionOf = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase()

export const isExecutableAsset = (path: string) => executable.has(extensionOf(path))

export function assetMimeType(path: string): string {
  const extension = extensionOf(path)
  return (Object.hasOwn(types, extension) && types[extension]) || 'application/octet-stream'
}
