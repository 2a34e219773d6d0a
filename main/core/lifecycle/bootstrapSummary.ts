import { Phase } from './types'

interface BootstrapRecord {
  totalDuration: number
  excludedCount: number
  /** Every started service. */
  names: readonly string[]
  adjustments: number
  timing: ReadonlyMap<string, number>
  phaseOf: ReadonlyMap<string, Phase>
  phaseTiming: ReadonlyMap<Phase, { duration: number; serviceCount: number }>
  excluded: ReadonlyMap<Phase, readonly string[]>
  tagsOf(name: string): string
}

const MIN_NAME_WIDTH = 32
/** Width of indent, tags and duration beside the name. */
const OTHER_COLUMNS = 22

export const formatDuration = (milliseconds: number): string => `${milliseconds.toFixed(3)}ms`

/** The framed table in the log that shows what the start took, slowest first. */
export function formatBootstrapSummary(record: BootstrapRecord): string {
  const { timing, excluded } = record
  const shown = [...timing.keys(), ...[...excluded.values()].flat()]
  const nameWidth = Math.max(MIN_NAME_WIDTH, ...shown.map((name) => name.length))
  const width = nameWidth + OTHER_COLUMNS
  const row = (content = ''): string => `|${content.padEnd(width)}|`
  const separator = `+${'-'.repeat(width)}+`

  const lines = [
    separator,
    row(`${' '.repeat(18)}Bootstrap Summary`),
    separator,
    row(`  Total: ${record.names.length} services in ${formatDuration(record.totalDuration)}`),
  ]
  for (const phase of [Phase.BeforeReady, Phase.WhenReady, Phase.Background]) {
    const started = [...timing].filter(([name]) => record.phaseOf.get(name) === phase)
    const left = excluded.get(phase) ?? []
    if (started.length === 0 && left.length === 0) continue
    lines.push(row())
    const total = record.phaseTiming.get(phase)
    if (total && started.length > 0) {
      const title = `[${phase}] ${total.serviceCount} services`.padEnd(nameWidth + 4)
      lines.push(row(`  ${title} ${formatDuration(total.duration).padStart(12)}`))
      for (const [name, duration] of started.sort(([, a], [, b]) => b - a)) {
        const time = formatDuration(duration).padStart(10)
        lines.push(row(`    ${name.padEnd(nameWidth)} ${record.tagsOf(name)}  ${time}`))
      }
    } else {
      lines.push(row(`  [${phase}]`))
    }
    for (const name of left) {
      lines.push(row(`    ${name.padEnd(nameWidth)} C   ${'Excluded'.padStart(10)}`))
    }
  }

  const tags = record.names.map((name) => record.tagsOf(name))
  const conditional = record.excludedCount + tags.filter((tag) => tag.includes('C')).length
  const activatable = tags.filter((tag) => tag.includes('A')).length
  lines.push(
    separator,
    row(`  (C)onditional: ${conditional}  |  (A)ctivatable: ${activatable}`),
    row(`  Adjustments: ${record.adjustments}  |  Excluded: ${record.excludedCount}`),
    separator,
  )
  return lines.join('\n')
}
