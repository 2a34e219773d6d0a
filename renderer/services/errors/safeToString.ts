/** Text of any value, for people. */
export function safeToString(value: unknown): string {
  if (value === null || value === undefined) return 'null'
  if (typeof value === 'string') return value
  if (typeof value !== 'object') return String(value as number)
  try {
    const seen = new Set<unknown>()
    return JSON.stringify(value, (_, member: unknown) => {
      if (typeof member !== 'object' || member === null) return member
      if (seen.has(member)) return '[Circular]'
      seen.add(member)
      return member
    })
  } catch (error) {
    return `[Unserializable: ${String(error)}]`
  }
}
