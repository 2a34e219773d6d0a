import { type ContextExpr, evaluateContextExpr } from './contextExpr'

/**
 * Holds the values of context keys, on which the conditions of commands and menus depend. It sends no change events.
 */
export class ContextKeyService {
  private readonly values = new Map<string, unknown>()

  get(key: string): unknown {
    return this.values.get(key)
  }

  /** `undefined` removes the key. */
  set(key: string, value: unknown): void {
    if (value === undefined) this.values.delete(key)
    else this.values.set(key, value)
  }

  update(values: Readonly<Record<string, unknown>>): void {
    for (const [key, value] of Object.entries(values)) this.set(key, value)
  }

  evaluate(expr: ContextExpr | undefined): boolean {
    return evaluateContextExpr(expr, this.values)
  }

  /** A copy that later changes don't touch. */
  snapshot(): ReadonlyMap<string, unknown> {
    return new Map(this.values)
  }
}
