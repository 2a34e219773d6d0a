import {
  type Model,
  nearestThinkingOption,
  resolveBudgetTokens,
  type ThinkingOption,
  type WireMode,
  type WireProfile,
} from '@shared/data/model'

/** How a chosen thinking effort is told to one endpoint. */

export interface ReasoningInvocation {
  /** "omit": nothing is said of it. */
  kind: 'omit' | 'off' | 'auto' | 'effort' | 'budget'
  selection?: ThinkingOption
  /** In the endpoint's own word. */
  effort?: string
  budgetTokens?: number
  /** Values with their dotted places in the provider options. */
  emissions: readonly { target: string; value: string | number | boolean | null }[]
}

type Reasoning = Pick<Model, 'reasoning'>

export function resolveReasoningInvocation({
  model,
  profile,
  selection: wanted,
  maxTokens,
  assistantSummary,
}: {
  model: Reasoning
  profile: WireProfile
  selection?: ThinkingOption
  /** The limit of the answer, which a thinking budget is part of. */
  maxTokens?: number
  assistantSummary?: string
}): ReasoningInvocation {
  const omitted = (selection?: ThinkingOption): ReasoningInvocation => ({
    kind: 'omit',
    ...(selection && { selection }),
    emissions: [],
  })
  if (!model.reasoning || 'disabled' in profile) return omitted()
  const selection = resolveSelection(wanted, model)
  if (!selection) return omitted()
  const cantBeOff = wanted === 'none' && selection !== 'none'
  const mode = (cantBeOff && profile.least) || modeFor(selection, profile)
  if (!mode) return omitted(selection)

  const effort = effortFor(selection, model, mode)
  const budget = mode.budget && resolveModeBudget(selection, model, mode.budget, maxTokens)
  if (budget === null || (budget === undefined && mode.budget?.missing.type === 'omit-mode')) {
    return omitted(selection)
  }
  // Left out, the SDK would ask for the longest one.
  const summary = assistantSummary === 'none' ? null : assistantSummary
  const values = { effort, budget, 'assistant-summary': summary }
  const emissions = mode.operations.flatMap(({ target, value: from }) => {
    const value = from.source === 'literal' ? from.value : values[from.source]
    return value === undefined ? [] : { target, value }
  })
  if (emissions.length === 0) return omitted(selection)
  return {
    kind: budget !== undefined ? 'budget' : kindOf(selection),
    selection,
    effort,
    ...(budget !== undefined && { budgetTokens: budget }),
    emissions,
  }
}

const kindOf = (selection: ThinkingOption) =>
  selection === 'none' ? 'off' : selection === 'auto' ? 'auto' : 'effort'

/** "default" says nothing; where the endpoint knows no word for "auto", an effort stands for it. */
function modeFor(selection: ThinkingOption, profile: Exclude<WireProfile, { disabled: true }>) {
  if (selection === 'default') return undefined
  if (selection === 'auto') return profile.auto ?? profile.effort
  return profile[kindOf(selection)]
}

/** Where thinking is only switched on, an effort may have to stand for it: one that the model has. */
function effortFor(selection: ThinkingOption, model: Reasoning, { effortMap }: WireMode): string {
  const word = (effortMap as Record<string, string> | undefined)?.[selection] ?? selection
  const levels = levelsOf(model)
  return selection === 'auto' && levels.length ? nearestThinkingOption('medium', levels)! : word
}

const levelsOf = ({ reasoning }: Reasoning) =>
  (reasoning?.selectableEfforts ?? []).filter((effort) => effort !== 'none' && effort !== 'auto')

/**
 * The choice as far as the model has it; nothing when it has nothing like it. Who wants no thinking of a model that always
 * thinks is served best by its lowest effort: left to itself, it would think long about five words.
 */
function resolveSelection(
  selection: ThinkingOption | undefined,
  model: Reasoning,
): ThinkingOption | undefined {
  if (!selection || selection === 'default') return 'default'
  const selectable = model.reasoning?.selectableEfforts ?? []
  const declared = levelsOf(model)
  if (selection === 'none') {
    return selectable.includes('none') ? 'none' : nearestThinkingOption('minimal', declared)
  }
  if (selection === 'auto') return selectable.includes('auto') || declared.length > 0 ? 'auto' : undefined
  if (declared.length > 0) return nearestThinkingOption(selection, declared)
  return selectable.includes('auto') ? 'auto' : undefined
}

const DEFAULT_MIN_BUDGET = 1024
const DEFAULT_MAX_TOKENS = 8192
/** What is left is the answer's. */
const MAX_THINKING_SHARE = 0.8

/** Null: no budget fits below the limit of the answer. */
function resolveModeBudget(
  selection: ThinkingOption,
  { reasoning }: Reasoning,
  policy: NonNullable<WireMode['budget']>,
  maxTokens = DEFAULT_MAX_TOKENS,
): number | null | undefined {
  const { autoValue, missing, min, clampToMaxTokens } = policy
  let budget = selection === 'auto' ? autoValue : undefined
  budget ??= reasoning && resolveBudgetTokens(selection, reasoning)
  if (missing.type === 'fallback') budget ??= missing.value
  if (budget === undefined) return undefined
  if (min !== undefined) budget = Math.max(min, budget)
  if (clampToMaxTokens) {
    const floor = min ?? DEFAULT_MIN_BUDGET
    const ceiling = Math.floor(maxTokens * MAX_THINKING_SHARE)
    if (ceiling < floor) return null
    budget = Math.min(ceiling, Math.max(floor, budget))
  }
  return Math.floor(budget)
}

/** {thinking: {type: "enabled", budgetTokens: 2048}} out of "thinking.type" and "thinking.budgetTokens". */
export function encodeEmissions({
  emissions,
}: Pick<ReasoningInvocation, 'emissions'>): Record<string, unknown> {
  const options: Record<string, unknown> = {}
  for (const { target, value } of emissions) {
    const path = target.split('.')
    const last = path.pop()!
    let place = options
    for (const name of path) place = (place[name] ??= {}) as Record<string, unknown>
    place[last] = value
  }
  return options
}
