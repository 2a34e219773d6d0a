import { createHash } from 'node:crypto'

const MAX_LENGTH = 64
const HASH_LENGTH = 8

const isCompatible = (name: string): boolean => /^[\w-]{1,64}$/.test(name)

/**
 * Some services refuse names of tools that others take, such as "search.web". The model sees compatible names, which are
 * the same in every request of a conversation; the client gets its own ones back.
 */
export class ToolNames {
  private readonly sent = new Map<string, string>()
  private readonly given = new Map<string, string>()

  constructor(names: Iterable<string>) {
    const distinct = [...new Set(names)]
    for (const name of distinct.filter(isCompatible)) this.register(name)
    // Sorted, so that their order in the request doesn't matter.
    for (const name of distinct.filter((other) => !isCompatible(other)).toSorted()) this.register(name)
  }

  toProviderToolName = (name: string): string => this.sent.get(name) ?? this.register(name)

  toClientToolName = (name: string): string => this.given.get(name) ?? name

  private register(name: string): string {
    let sent = name
    for (let attempt = 0; !isCompatible(sent) || this.given.has(sent); attempt += 1) {
      sent = buildResponsesToolName(name, attempt)
    }
    this.sent.set(name, sent)
    this.given.set(sent, name)
    return sent
  }
}

function buildResponsesToolName(name: string, attempt: number): string {
  const hash = createHash('sha1').update(`${name}\0${attempt}`).digest('hex').slice(0, HASH_LENGTH)
  const readable = name.replace(/[^\w-]/g, '_') || '_'
  return `${readable.slice(0, MAX_LENGTH - HASH_LENGTH - 1)}_${hash}`
}
