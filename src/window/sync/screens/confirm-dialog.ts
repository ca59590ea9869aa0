import { shellController } from '#core/platform/index.ts'

/** Whether the user pressed OK. */
export async function confirmDialog(title: string, message: string): Promise<boolean> {
  const button = await shellController.showConfirmDialog({ title, message })
  return button === null ? window.confirm(message) : button === 1
}
