import type { Model } from './model'
import { isReasoningModel } from './predicates'
import {
  type ReasoningEffort,
  type ReasoningSupport,
  type RuntimeReasoning,
  type ThinkingOption,
  type ThinkingTokenLimits,
  type WireProfile,
} from './reasoning'
import { DEFAULT_WIRE } from './reasoningProfile'

/** From least to most; "none" and "auto" have no place. */
const EFFORT_ORDER: readonly ThinkingOption[] = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max']

/** Where between a model's smallest and largest budget an effort lies. */
const EFFORT_RATIO = { minimal: 0.05, low: 0.2, medium: 0.5, high: 0.8, xhigh: 0.95, max: 1 } as const
type BudgetEffort = keyof typeof EFFORT_RATIO
const BUDGET_EFFORTS = Object.keys(EFFORT_RATIO) as BudgetEffort[]

/** The efforts a user may pick: what the model has and the endpoint can be told. */
export function deriveSelectableEfforts(
  reasoning: ReasoningSupport,
  wire: WireProfile = DEFAULT_WIRE,
): ReasoningEffort[] {
  if ('disabled' in wire) return []
  const { off, auto, effort: levels } = wire
  const offered = intrinsicEfforts(reasoning).flatMap((effort): ReasoningEffort[] => {
    if (effort === 'none') return off ? [effort] : []
    if (levels) return [effort]
    // All that such an endpoint can be told is that the model shall think.
    return auto ? ['auto'] : []
  })
  return [...new Set(offered)]
}

function intrinsicEfforts({ controls = [], supportedEfforts = [] }: ReasoningSupport): ReasoningEffort[] {
  const effort = controls.find((control) => control.kind === 'effort')
  const hasToggle = controls.some((control) => control.kind === 'toggle')
  if (effort) {
    return hasToggle && !effort.values.includes('none') ? [...effort.values, 'none'] : effort.values
  }
  if (!controls.length) return supportedEfforts
  if (controls.some((control) => control.kind === 'budget')) {
    return [...(hasToggle ? (['none'] as const) : []), 'low', 'medium', 'high']
  }
  return hasToggle ? ['none', 'auto'] : []
}

export const projectRuntimeReasoning = (
  support: ReasoningSupport,
  wire: WireProfile = DEFAULT_WIRE,
): RuntimeReasoning => ({ ...support, selectableEfforts: deriveSelectableEfforts(support, wire) })

/** What the thinking menu of a model offers; nothing for a model that leaves no choice. */
export function deriveThinkingOptions(
  model: Pick<Model, 'capabilities' | 'reasoning'>,
): ThinkingOption[] | undefined {
  const efforts = model.reasoning?.selectableEfforts ?? []
  if (!isReasoningModel(model) || !efforts.length) return undefined
  const none = efforts.filter((effort) => effort === 'none')
  return ['default', ...none, ...efforts.filter((effort) => effort !== 'none')]
}

/** The offered option nearest to a wanted effort; of two equally near ones the higher. */
export function nearestThinkingOption(
  target: ThinkingOption,
  options: readonly ThinkingOption[],
): ThinkingOption | undefined {
  const selectable: ThinkingOption[] = options.filter((option) => option !== 'default')
  if (selectable.includes(target)) return target
  const place = EFFORT_ORDER.indexOf(target)
  if (place < 0) return selectable[0]

  let nearest: { option: ThinkingOption; place: number } | undefined
  for (const option of selectable) {
    const candidate = { option, place: EFFORT_ORDER.indexOf(option) }
    if (candidate.place < 0) continue
    const closer = nearest ? Math.abs(nearest.place - place) - Math.abs(candidate.place - place) : 1
    if (closer > 0 || (closer === 0 && candidate.place > nearest!.place)) nearest = candidate
  }
  // Whoever wants some thinking gets it, also where it can only be switched on.
  return nearest?.option ?? selectable.find((option) => option === 'auto') ?? selectable[0]
}

/** The effort that a budget stands for; nothing where no budget is wanted. */
export function resolveBudgetEffort(
  selection: ThinkingOption,
  reasoning: Pick<ReasoningSupport, 'defaultEffort'>,
): BudgetEffort | undefined {
  if (selection === 'default') return undefined
  const effort = selection === 'auto' ? (reasoning.defaultEffort ?? 'high') : selection
  if (effort === 'none') return undefined
  return effort === 'auto' ? 'high' : effort
}

export function resolveBudgetTokens(
  selection: ThinkingOption,
  reasoning: Pick<ReasoningSupport, 'defaultEffort' | 'thinkingTokenLimits'>,
  maxTokens?: number,
): number | undefined {
  const effort = resolveBudgetEffort(selection, reasoning)
  if (!effort || !reasoning.thinkingTokenLimits) return undefined
  return computeBudgetTokens(reasoning.thinkingTokenLimits, EFFORT_RATIO[effort], maxTokens)
}

/** The effort whose budget is nearest to a given one; of two equally near ones the higher. */
export function nearestEffortForBudget(
  budget: number | undefined,
  limits: ThinkingTokenLimits | undefined,
): BudgetEffort | undefined {
  if (!Number.isFinite(budget) || !limits) return undefined
  const distance = (effort: BudgetEffort) =>
    Math.abs(computeBudgetTokens(limits, EFFORT_RATIO[effort]) - budget!)
  return BUDGET_EFFORTS.reduce((best, effort) => (distance(effort) <= distance(best) ? effort : best))
}

function computeBudgetTokens({ min, max }: ThinkingTokenLimits, ratio: number, maxTokens = Infinity): number {
  return Math.min(Math.floor(min + (max - min) * ratio), maxTokens)
}
