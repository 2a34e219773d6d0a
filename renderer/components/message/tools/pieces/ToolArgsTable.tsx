import { SkeletonSpan } from '@renderer/components/kit'

import { withoutLongBlanks } from '../../code/directionMarks'
import { Section } from './Section'

interface ToolArgsTableProps {
  /** A record, or a list, which is one argument. */
  args: object | undefined
  title?: string
  isStreaming?: boolean
}

/** What a tool was given, a line each. */
export function ToolArgsTable({ args, title, isStreaming = false }: ToolArgsTableProps) {
  if (!args) return null
  const rows = Array.isArray(args) ? [['arguments', args] as const] : Object.entries(args)
  if (rows.length === 0 && !isStreaming) return null
  return (
    <Section title={title}>
      <dl className="grid grid-cols-[minmax(4rem,auto)_minmax(0,1fr)] gap-x-4 gap-y-1 rounded-lg bg-muted px-3 py-2 text-xs select-text">
        {rows.map(([key, value]) => (
          <div key={key} className="col-span-2 grid grid-cols-subgrid">
            <dt className="max-w-40 wrap-anywhere text-muted-foreground">{key}</dt>
            <dd className="font-mono wrap-anywhere whitespace-pre-wrap text-foreground">
              {withoutLongBlanks(formatArgValue(value))}
            </dd>
          </div>
        ))}
        {isStreaming && (
          <div className="col-span-2 grid grid-cols-subgrid">
            <dt>
              <SkeletonSpan />
            </dt>
            <dd>
              <SkeletonSpan width="120px" />
            </dd>
          </div>
        )}
      </dl>
    </Section>
  )
}

/** All of it: what isn't shown can't be consented to. */
const formatArgValue = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? '')

/** Whatever a tool was given or answers, as a table can show it. */
export function toArgs(value: unknown): object | undefined {
  if (value === undefined || value === null) return undefined
  return typeof value === 'object' ? value : { value }
}
