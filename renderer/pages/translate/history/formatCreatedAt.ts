/** "09:05" today, else "Mar 6 09:05"; empty when there is no such time. */
export function formatCreatedAt(value: unknown, locale: string): string {
  const isTime = value instanceof Date || typeof value === 'string' || typeof value === 'number'
  const time = isTime ? new Date(value) : new Date(NaN)
  if (Number.isNaN(time.getTime())) return ''
  const clock = time.toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
  if (time.toDateString() === new Date().toDateString()) return clock
  return `${time.toLocaleDateString(locale, { month: 'short', day: 'numeric' })} ${clock}`
}
