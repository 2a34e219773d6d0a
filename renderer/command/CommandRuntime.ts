import {
  type CommandContext,
  type CommandId,
  evaluateContextExpr,
  findCommandDefinition,
} from '@shared/command'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('CommandRuntime')

export type CommandHandler = () => unknown

interface Registration {
  handler: CommandHandler
  enabled: boolean
}

/** The commands that the pages of a window can run just now. */
export class CommandRuntime {
  private readonly registrations = new Map<CommandId, Registration[]>()
  private readonly listeners = new Set<() => void>()

  constructor(private readonly getContext: () => CommandContext = () => ({})) {}

  /** The newest enabled handler runs; when it is taken back, the one before it counts again. */
  registerHandler(command: CommandId, handler: CommandHandler, enabled = true): () => void {
    const registration = { handler, enabled }
    this.change(command, (others) => [...others, registration])
    return () => this.change(command, (all) => all.filter((other) => other !== registration))
  }

  hasHandler(command: string): boolean {
    return this.findHandler(command) !== undefined
  }

  canExecute(command: string): boolean {
    const definition = findCommandDefinition(command)
    return (
      definition !== undefined &&
      this.hasHandler(command) &&
      evaluateContextExpr(definition.enablement, this.getContext())
    )
  }

  /** Never fails: what a handler does wrong is logged. */
  execute = (command: CommandId): void => {
    if (!this.canExecute(command)) return logger.warn(`Command is not executable: ${command}`)
    const run = async () => this.findHandler(command)!()
    run().catch((error: unknown) => logger.error(`Command handler failed: ${command}`, error))
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  private findHandler(command: string): CommandHandler | undefined {
    return this.registrations.get(command as CommandId)?.findLast(({ enabled }) => enabled)?.handler
  }

  private change(command: CommandId, update: (registrations: Registration[]) => Registration[]): void {
    this.registrations.set(command, update(this.registrations.get(command) ?? []))
    for (const listener of this.listeners) listener()
  }
}
