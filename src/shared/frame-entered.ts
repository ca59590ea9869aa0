/**
 * The window's event for a page in a frame. Its detail is true if the user has clicked there, and false if the page has got the
 * focus, which a script may have taken.
 */
export const FRAME_ENTERED = 'frame-entered'
