/** Opens the page's own picker of an input that nobody sees. */
export function openDatePicker(input: HTMLInputElement, onFailure?: (error: unknown) => void): void {
  try {
    if (input.showPicker) input.showPicker()
    else input.click()
  } catch (error) {
    onFailure?.(error)
    input.focus()
    input.click()
  }
}
