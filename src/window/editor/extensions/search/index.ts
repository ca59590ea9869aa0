export { findKeymap, openFindWithSelection, replaceRowField, setReplaceRowVisible } from './find-commands.ts'
export { findReplaceExtension } from './find-replace.ts'
export { imageLink, imagePasteExtension, PASTED_IMAGE_PLACEHOLDER, type ImagePastePorts } from './image-paste.ts'
export { createSearchPanel } from './search-panel.ts'
