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

/** Efforts in ascending order, without "none" and "auto". */
const EFFORT_ORDER: readonly ThinkingOption[] = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max']

/** Position of each effort between a model's smallest and largest token budget. */
const EFFORT_RATIO = { minimal: 0.05, low: 0.2, medium: 0.5, high: 0.8, xhigh: 0.95, max: 1 } as const
type BudgetEffort = keyof typeof EFFORT_RATIO
const BUDGET_EFFORTS = Object.keys(EFFORT_RATIO) as BudgetEffort[]

/** Efforts that users can choose: those that the model supports and the endpoint can express. */
export function deriveSelectableEfforts(
  reasoning: ReasoningSupport,
  wire: WireProfile = DEFAULT_WIRE,
): ReasoningEffort[] {
  if ('disabled' in wire) return []
  const { off, auto, effort: levels } = wire
  const offered = intrinsicEfforts(reasoning).flatMap((effort): ReasoningEffort[] => {
    if (effort === 'none') return off ? [effort] : []
    if (levels) return [effort]
    // Such an endpoint can only switch reasoning on.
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

/** Options of a model's reasoning menu; undefined when there is no choice. */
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
  // A wanted effort at least switches reasoning on, where the model has no levels.
  return nearest?.option ?? selectable.find((option) => option === 'auto') ?? selectable[0]
}

/** The effort that determines the token budget; undefined when no budget is wanted. */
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
