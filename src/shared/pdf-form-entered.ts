/** The event of a frame whose PDF has a form, once the cursor stands in one of its fields. */
export const PDF_FORM_ENTERED = 'pdf-form-entered'
