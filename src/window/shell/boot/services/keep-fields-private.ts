const fields = 'input:not([autocomplete]), textarea:not([autocomplete])'

function keepPrivate(node: Node): void {
  if (!(node instanceof Element)) return
  if (node.matches(fields)) node.setAttribute('autocomplete', 'off')
  for (const field of node.querySelectorAll(fields)) field.setAttribute('autocomplete', 'off')
}

/**
 * The browser stores what stands in the fields of a page, to fill them again after a crash, and with it words of
 * protected notes. It leaves out fields without autocompletion; those of libraries must be among them, too.
 */
export function keepFieldsPrivate(): void {
  keepPrivate(document.documentElement)
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) addedNodes.forEach(keepPrivate)
  }).observe(document, { childList: true, subtree: true })
}
