/** Made when first asked for. The first collator and the first date format each hold up a start for a frame. */
export function once<Made>(make: () => Made): () => Made {
  let made: Made | undefined
  return () => (made ??= make())
}
