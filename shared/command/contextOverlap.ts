import type { ContextExpr, ContextLiteral } from './contextExpr'

/**
 * Whether two conditions may hold at the same time, judged by what is written alone: no context is asked, and
 * keys count as independent of each other. Both become lists of alternatives, each a set of constraints.
 */
export function canContextExprsOverlap(left?: ContextExpr, right?: ContextExpr): boolean {
  const rightTerms = toDnfTerms(right)
  return toDnfTerms(left).some((term) => rightTerms.some((other) => mergeTerm(term, other)))
}

/** What one alternative demands of one context key. */
interface ContextConstraint {
  polarity?: 'truthy' | 'falsy'
  equals?: ContextLiteral
  notEquals: readonly ContextLiteral[]
}

/** One alternative: all its constraints, by context key. */
type ContextTerm = ReadonlyMap<string, ContextConstraint>

const ALWAYS: ContextTerm[] = [new Map()]
const NEVER: ContextTerm[] = []

/** Converts a condition into its alternatives (disjunctive normal form); `isNegated` converts its opposite. */
function toDnfTerms(expr: ContextExpr | undefined, isNegated = false): ContextTerm[] {
  switch (expr?.type) {
    case undefined:
      return isNegated ? NEVER : ALWAYS
    case 'key':
      return demand(expr.key, { polarity: isNegated ? 'falsy' : 'truthy', notEquals: [] })
    case 'equals':
    case 'notEquals': {
      const isEqual = (expr.type === 'equals') !== isNegated
      return demand(expr.key, isEqual ? { equals: expr.value, notEquals: [] } : { notEquals: [expr.value] })
    }
    case 'not':
      return toDnfTerms(expr.expr, !isNegated)
    case 'and':
    case 'or': {
      const parts = expr.exprs.map((part) => toDnfTerms(part, isNegated))
      const mustAllHold = (expr.type === 'and') !== isNegated
      return mustAllHold ? parts.reduce(combine, ALWAYS) : parts.flat()
    }
  }
}

const demand = (key: string, constraint: ContextConstraint): ContextTerm[] => [new Map([[key, constraint]])]

const combine = (left: ContextTerm[], right: ContextTerm[]): ContextTerm[] =>
  left.flatMap((term) => right.flatMap((other) => mergeTerm(term, other) ?? []))

/** Merges two alternatives; undefined when they contradict each other. */
function mergeTerm(left: ContextTerm, right: ContextTerm): ContextTerm | undefined {
  const merged = new Map(left)
  for (const [key, constraint] of right) {
    const known = merged.get(key)
    const both = known ? mergeConstraint(known, constraint) : constraint
    if (!both) return undefined
    merged.set(key, both)
  }
  return merged
}

/** Merges the constraints of one key; undefined when they contradict each other. */
function mergeConstraint(left: ContextConstraint, right: ContextConstraint): ContextConstraint | undefined {
  const polarity = left.polarity ?? right.polarity
  if (right.polarity && right.polarity !== polarity) return undefined
  const equals = left.equals ?? right.equals
  if (right.equals !== undefined && right.equals !== equals) return undefined
  const notEquals = [...new Set([...left.notEquals, ...right.notEquals])]
  if (equals !== undefined) {
    if (notEquals.includes(equals)) return undefined
    if (polarity && Boolean(equals) !== (polarity === 'truthy')) return undefined
  }
  return { polarity, equals, notEquals }
}
