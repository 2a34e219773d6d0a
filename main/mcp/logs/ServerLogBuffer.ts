import type { McpServerLogEntry } from '@shared/ipc/mcp'

const MAX_ENTRIES = 200

/** What happened to each server lately, for the page that shows it. */
export class ServerLogBuffer {
  private readonly entries = new Map<string, McpServerLogEntry[]>()

  constructor(private readonly maxEntries = MAX_ENTRIES) {}

  append(serverKey: string, entry: McpServerLogEntry): void {
    const entries = this.entries.get(serverKey) ?? []
    entries.push(entry)
    if (entries.length > this.maxEntries) entries.shift()
    this.entries.set(serverKey, entries)
  }

  get(serverKey: string): McpServerLogEntry[] {
    return [...(this.entries.get(serverKey) ?? [])]
  }

  remove(serverKey: string): void {
    this.entries.delete(serverKey)
  }

  clear(): void {
    this.entries.clear()
  }
}
