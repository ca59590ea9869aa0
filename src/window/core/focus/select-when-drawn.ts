/**
 * For the `ref` of a field that opens with its text selected. On "focus", the text would be selected again whenever the user
 * comes back from another window, and the next key would replace it.
 */
export const selectWhenDrawn = (field: HTMLInputElement | null): void => field?.select()

/** For a text that the user goes on with. */
export const goToEndWhenDrawn = (field: HTMLInputElement | HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length)
