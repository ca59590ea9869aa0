/** The event that a frame with a PDF gets when the cursor enters a field of its form. */
export const PDF_FORM_ENTERED = 'pdf-form-entered'
