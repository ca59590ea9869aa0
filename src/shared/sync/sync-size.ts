/** The most files and folders that a folder can sync, and the most items of a cloud vault, deleted ones included. */
export const MOST_SYNC_ITEMS = 100_000

/** The longest text that describes all of them, such as their sealed metadata. */
export const LONGEST_SYNC_TEXT = 160 * 1024 * 1024
