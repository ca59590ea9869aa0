import './keys.css'

/** A keyboard shortcut, as `Ctrl+N`. It reads from the left; its box stands where the language wants it. */
export const Keys = ({ children }: { children: string }) => (
  <kbd>
    <bdi dir="ltr">{children}</bdi>
  </kbd>
)
