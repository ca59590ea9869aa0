/**
 * The window's event for a page in a frame. Its detail is true if the user has clicked there, and false if the page has got the
 * focus, which a script may have taken.
 */
export const FRAME_ENTERED = 'frame-entered'
/** The window's event when Ctrl is pressed or released in such a page. Its detail tells whether it is held. */
export const FRAME_CONTROL_KEY = 'frame-control-key'
