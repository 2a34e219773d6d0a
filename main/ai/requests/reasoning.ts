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
  emissions: readonly { target: string; value: string | number | boolean }[]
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
  const mode = modeFor(selection, profile)
  if (!mode) return omitted(selection)

  const effort = (mode.effortMap as Record<string, string> | undefined)?.[selection] ?? selection
  const budget = mode.budget && resolveModeBudget(selection, model, mode.budget, maxTokens)
  if (budget === null || (budget === undefined && mode.budget?.missing.type === 'omit-mode')) {
    return omitted(selection)
  }
  const values = { effort, budget, 'assistant-summary': assistantSummary }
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

/** The choice as far as the model has it; nothing when it has nothing like it. */
function resolveSelection(
  selection: ThinkingOption | undefined,
  { reasoning }: Reasoning,
): ThinkingOption | undefined {
  if (!selection || selection === 'default') return 'default'
  const selectable = reasoning?.selectableEfforts ?? []
  if (selection === 'none') return selectable.includes('none') ? 'none' : undefined
  const declared = selectable.filter((effort) => effort !== 'none' && effort !== 'auto')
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
