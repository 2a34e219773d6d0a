export const TIME_FILTERS = ['any', 'today', 'week', 'month', 'quarter'] as const
export type TimeFilter = (typeof TIME_FILTERS)[number]

/** Since when something must have changed to be found; absent: whenever. */
export function getUpdatedAtFromForTimeFilter(filter: TimeFilter, now = new Date()): string | undefined {
  const from = new Date(now)
  switch (filter) {
    case 'any':
      return undefined
    case 'today':
      from.setHours(0, 0, 0, 0)
      break
    case 'week':
      from.setDate(from.getDate() - 7)
      break
    case 'month':
      moveMonths(from, -1)
      break
    case 'quarter':
      moveMonths(from, -3)
      break
  }
  return from.toISOString()
}

/** From 31 March to the last day of February, not to a day in March. */
function moveMonths(date: Date, months: number): void {
  const day = date.getDate()
  date.setMonth(date.getMonth() + months)
  if (date.getDate() !== day) date.setDate(0)
}
