import './keys.css'

/** A keyboard shortcut, as `Ctrl+N`. */
export const Keys = ({ children }: { children: string }) => <kbd dir="ltr">{children}</kbd>
