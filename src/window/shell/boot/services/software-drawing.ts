/** Without a graphics card a blur behind a dialog takes several frames' time, again with every key. Style sheets then do without. */
export function noticeSoftwareDrawing(): void {
  const context = new OffscreenCanvas(1, 1).getContext('webgl', {
    failIfMajorPerformanceCaveat: true,
    powerPreference: 'low-power',
  })
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  document.documentElement.toggleAttribute('data-software-drawing', !context)
}
