import { applyHighlight, type HighlightChunkResult, type TokenLine } from './types'

/** So many lines are coloured and drawn at a time, that a long file never holds up the page. */
const STEP = 100

interface Wanted {
  lines: readonly string[]
  count: number
}

/**
 * Has the lines of one text coloured, from the first on. One request runs at a time; what changes meanwhile is asked
 * for once, as it is then.
 */
export class LineHighlighter {
  private tokenLines: TokenLine[] = []
  /** How many lines of the text the colours are for. */
  private covered = 0
  private wanted: Wanted | undefined
  private last: Wanted | undefined
  private generation = 0
  private isRunning = false

  constructor(
    private readonly highlight: (code: string) => Promise<HighlightChunkResult>,
    private readonly onChange: (tokenLines: TokenLine[]) => void,
  ) {}

  /** Asks for the first `count` lines. What has colours is kept up to date with them. */
  highlightLines(lines: readonly string[], count = lines.length): void {
    this.last = this.wanted = { lines, count: Math.min(lines.length, Math.max(count, this.covered)) }
    if (!this.isRunning) void this.run()
  }

  /** Asks for nothing more until the next call. What is coloured stays. */
  stop(): void {
    this.wanted = undefined
  }

  /** Drops all colours, also those that are on their way, and asks for them anew. */
  reset(): void {
    this.generation += 1
    this.covered = 0
    this.show([])
    if (this.last) this.highlightLines(this.last.lines, this.last.count)
  }

  private async run(): Promise<void> {
    this.isRunning = true
    try {
      while (this.wanted) {
        const { lines, count } = this.wanted
        const end = Math.min(count, this.covered + STEP)
        if (end === count) this.wanted = undefined
        const { generation } = this
        const result = await this.highlight(lines.slice(0, end).join('\n').trimEnd())
        if (generation !== this.generation) continue
        this.covered = end
        if (result.lines.length > 0 || result.recall !== 0) this.show(applyHighlight(this.tokenLines, result))
      }
    } finally {
      this.isRunning = false
    }
  }

  private show(tokenLines: TokenLine[]): void {
    if (tokenLines.length === 0 && this.tokenLines.length === 0) return
    this.tokenLines = tokenLines
    this.onChange(tokenLines)
  }
}
