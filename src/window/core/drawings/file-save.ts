import { requireAppBridge } from '../runtime/index.ts'
import { uiController } from '../workspace/index.ts'

/** The drawing library calls this to export. It shows the errors. */
export async function fileSave(content: Blob | Promise<Blob>, { fileName }: { fileName: string }): Promise<null> {
  const bytes = new Uint8Array(await (await content).arrayBuffer())
  const { success, error } = await requireAppBridge().exportDrawing(bytes, fileName)
  if (success) uiController.showToast(`"${fileName}" exported successfully`, 'success')
  else if (error) throw new Error(`Export failed: ${error}`)
  return null
}
