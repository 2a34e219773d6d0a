type Kind =
  | 'agent'
  | 'agentSession'
  | 'assistant'
  | 'file'
  | 'knowledgeBase'
  | 'knowledgeItem'
  | 'mcpServer'
  | 'miniApp'
  | 'provider'
  | 'topic'

/**
 * The new id of every record that was taken over, by its old one; usually they are the same. Whoever refers to a record
 * that isn't here would refer to nothing.
 */
export class MigratedIds {
  private readonly known = new Map<Kind, Map<string, string>>()

  set(kind: Kind, oldId: string, id: string): void {
    if (!this.known.has(kind)) this.known.set(kind, new Map())
    this.known.get(kind)!.set(oldId, id)
  }

  get(kind: Kind, oldId: unknown): string | undefined {
    return typeof oldId === 'string' ? this.known.get(kind)?.get(oldId) : undefined
  }

  /** Old id and new id of all of a kind. */
  entries(kind: Kind): Iterable<[string, string]> {
    return this.known.get(kind) ?? []
  }
}
