/**
 * Creates a value when it is first needed. For example, the first collator and the first date format each delay a start
 * by a frame.
 */
export function once<Made>(make: () => Made): () => Made {
  let made: Made | undefined
  return () => (made ??= make())
}
