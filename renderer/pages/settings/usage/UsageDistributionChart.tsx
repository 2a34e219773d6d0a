import type { ReactNode } from 'react'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'

interface HoverCardLabels {
  share: string
  tokens: string
  requests: string
  cost: string
}

interface HoverCardDetails {
  label: ReactNode
  metric: string
  share: string
  tokens: string
  requests: string
  cost: string
  costCurrency?: string | null
  labels: HoverCardLabels
}

interface DistributionEntry {
  key: string
  label: ReactNode
  value: number
  color: string
  details: HoverCardDetails
}

interface UsageDistributionChartProps {
  entries: readonly DistributionEntry[]
  formatChartValue: (value: number) => string
}

export function UsageDistributionChart({ entries, formatChartValue }: UsageDistributionChartProps) {
  const maxExploreMetric = Math.max(0, ...entries.map(({ value }) => value))
  return (
    <ul className="flex flex-col gap-1">
      {entries.map(({ key, label, value, color, details }) => (
        <li key={key}>
          <UsageDistributionHoverCard {...details}>
            <div tabIndex={0} className="flex flex-col gap-1.5 rounded-lg px-2 py-1.5 hover:bg-accent">
              <span className="flex items-center gap-2 text-sm">
                <span className="size-2 shrink-0 rounded-full" style={{ backgroundColor: color }} />
                <span className="min-w-0 grow">{label}</span>
                <span className="shrink-0 tabular-nums">{formatChartValue(value)}</span>
              </span>
              <span className="h-1 overflow-hidden rounded-full bg-muted">
                <span
                  className="block h-full rounded-full"
                  style={{ backgroundColor: color, width: `${getBarWidth(value, maxExploreMetric)}%` }}
                />
              </span>
            </div>
          </UsageDistributionHoverCard>
        </li>
      ))}
    </ul>
  )
}

/** The smallest share still shows. */
const getBarWidth = (value: number, max: number): number => (max > 0 ? Math.max(3, (value / max) * 100) : 0)

function UsageDistributionHoverCard({
  children,
  label,
  metric,
  share,
  tokens,
  requests,
  cost,
  costCurrency,
  labels,
}: HoverCardDetails & { children: ReactNode }) {
  const cells = [
    [labels.share, share],
    [labels.tokens, tokens],
    [labels.requests, requests],
    [[labels.cost, costCurrency].filter(Boolean).join(' · '), cost],
  ]
  return (
    <HoverCard openDelay={200} closeDelay={50}>
      <HoverCardTrigger asChild>{children}</HoverCardTrigger>
      <HoverCardContent side="top" align="center" className="w-64">
        <div className="flex items-center justify-between gap-2 border-b pb-2 text-sm">
          <span className="min-w-0 truncate">{label}</span>
          <span className="shrink-0 rounded-md bg-secondary px-1.5 py-0.5 text-xs">{metric}</span>
        </div>
        <dl className="grid grid-cols-2 gap-2 pt-2">
          {cells.map(([caption, value]) => (
            <div key={caption}>
              <dt className="text-xs text-muted-foreground">{caption}</dt>
              <dd className="text-sm tabular-nums">{value}</dd>
            </div>
          ))}
        </dl>
      </HoverCardContent>
    </HoverCard>
  )
}
