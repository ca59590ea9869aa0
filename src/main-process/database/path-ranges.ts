/**
 * SQL for the path `@old` and everything below it. "0" follows "/" in the order of texts, so an index on the column
 * serves both halves.
 */
export const within = (column: string) => `(${column} = @old OR (${column} > @old || '/' AND ${column} < @old || '0'))`

/** SQL for the column's path after `@old` has become `@new`. */
export const moved = (column: string) => `@new || substr(${column}, length(@old) + 1)`
