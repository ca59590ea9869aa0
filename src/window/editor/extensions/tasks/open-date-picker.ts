/** Opens the browser's date picker of a hidden input. */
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
