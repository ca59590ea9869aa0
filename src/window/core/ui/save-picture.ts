/** Downloads an element as a PNG file, at twice its size on the screen. */
export async function savePicture(element: HTMLElement, fileName: string, backgroundColor: string): Promise<void> {
  const { toPng } = await import('html-to-image')
  const link = document.createElement('a')
  link.href = await toPng(element, { backgroundColor, pixelRatio: 2 })
  link.download = fileName
  link.click()
}
