import type { UsageMetric } from '@shared/data/usage'

/** Numbers as people of a language write them. */
export function createFormats(language: string, currency: string | null) {
  const count = new Intl.NumberFormat(language, {
    notation: 'compact',
    maximumFractionDigits: 1,
    useGrouping: true,
  })
  const percent = new Intl.NumberFormat(language, { style: 'percent', maximumFractionDigits: 1 })
  const change = new Intl.NumberFormat(language, {
    style: 'percent',
    maximumFractionDigits: 0,
    signDisplay: 'exceptZero',
  })
  const day = new Intl.DateTimeFormat(language, { dateStyle: 'medium' })
  const cost = (value: number) => formatCost(value, currency, language)
  const formats = {
    count: (value: number) => count.format(value),
    percent: (value: number) => percent.format(value),
    change: (value: number) => change.format(value),
    day: (date: Date) => day.format(date),
    cost,
  }
  return { ...formats, of: (metric: UsageMetric) => (metric === 'totalCost' ? cost : formats.count) }
}
export type UsageFormats = ReturnType<typeof createFormats>

/** To the cent; smaller sums show their first digits. */
export function formatCost(value: number, currency: string | null, language: string): string {
  const digits = value > 0 && value < 0.1 ? { maximumSignificantDigits: 2 } : { maximumFractionDigits: 2 }
  try {
    return new Intl.NumberFormat(language, {
      ...digits,
      ...(currency && { style: 'currency', currency, currencyDisplay: 'narrowSymbol' }),
    }).format(value)
  } catch {
    // Services may name units of their own, which are no currencies.
    return `${new Intl.NumberFormat(language, digits).format(value)} ${currency}`
  }
}
