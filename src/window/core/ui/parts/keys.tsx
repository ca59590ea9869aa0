import './keys.css'

/** The keys that do the same as the row they stand in, as `Ctrl+N`. */
export const Keys = ({ children }: { children: string }) => <kbd dir="ltr">{children}</kbd>
