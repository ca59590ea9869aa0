/** The sign of the program: two roads that become one. */
export const Mark = () => (
  <svg
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.7"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    <path d="M4 5.5 12 12l8-6.5" />
    <path d="M12 12v7.5" />
  </svg>
)
