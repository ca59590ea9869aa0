/** "in 2d 5h" or "3h ago", for a time in seconds. */
export function formatRelativeRunTime(time: number): string {
  const difference = time - Math.floor(Date.now() / 1000)
  const minutes = Math.floor(Math.abs(difference) / 60)
  if (!minutes) return 'just now'
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  const [whole, rest] = days
    ? [`${days}d`, ` ${hours % 24}h`]
    : hours
      ? [`${hours}h`, ` ${minutes % 60}m`]
      : [`${minutes}m`, '']
  return difference > 0 ? `in ${whole}${rest}` : `${whole} ago`
}
