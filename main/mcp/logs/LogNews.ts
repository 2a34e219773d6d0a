import type { McpServerLogEntry } from '@shared/ipc/mcp'

/** Some servers write hundreds of lines a second, and nobody reads faster than this. */
const PAUSE_MS = 100

/** Tells what servers have logged, many lines at a time. */
export class LogNews {
  private readonly untold = new Map<string, McpServerLogEntry[]>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly tell: (serverId: string, entries: McpServerLogEntry[]) => void) {}

  add(serverId: string, entry: McpServerLogEntry): void {
    this.untold.set(serverId, [...(this.untold.get(serverId) ?? []), entry])
    this.timer ??= setTimeout(() => this.flush(), PAUSE_MS).unref()
  }

  stop(): void {
    clearTimeout(this.timer)
    this.untold.clear()
  }

  private flush(): void {
    this.timer = undefined
    for (const [serverId, entries] of this.untold) this.tell(serverId, entries)
    this.untold.clear()
  }
}
