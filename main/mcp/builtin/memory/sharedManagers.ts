import path from 'node:path'

import { application } from '../../../core/application'
import { KnowledgeGraphManager } from './KnowledgeGraphManager'

interface Shared {
  manager: Promise<KnowledgeGraphManager>
  users: number
}

/** By their file: two that write the same one would undo each other's changes. */
const managers = new Map<string, Shared>()

export const getMemoryPath = (given?: string): string =>
  given ? path.resolve(given) : application.getPath('feature.mcp', 'memory.json')

/** Whoever borrows gives back, and then the file may be changed by others. */
export function borrowManager(file: string): { manager: Promise<KnowledgeGraphManager>; giveBack(): void } {
  const shared = managers.get(file) ?? { manager: KnowledgeGraphManager.create(file), users: 0 }
  managers.set(file, shared)
  shared.users++
  const forget = () => {
    if (shared.users === 0 && managers.get(file) === shared) managers.delete(file)
  }
  const giveBack = () => {
    shared.users--
    // Until then a new one would read what is about to be replaced.
    void shared.manager.then((manager) => manager.untilWritten()).then(forget, forget)
  }
  return { manager: shared.manager, giveBack }
}
