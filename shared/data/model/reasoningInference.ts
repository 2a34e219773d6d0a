import { getFamilyName } from './normalizeModelId'
import {
  type ReasoningControl,
  type ReasoningEffort,
  type RuntimeReasoning,
  type ThinkingTokenLimits,
  type WireProfile,
} from './reasoning'
import { projectRuntimeReasoning } from './reasoningEffort'
import { deriveLegacyReasoningFields } from './reasoningProfile'

/**
 * Guesses the reasoning settings of models without a preset from their ids. A rule without efforts, toggle or budget is
 * for models that always reason and have no setting.
 */
interface ReasoningRule {
  pattern: RegExp
  efforts?: readonly ReasoningEffort[]
  toggle?: boolean
  budget?: ThinkingTokenLimits
}

const LOW_TO_HIGH = ['low', 'medium', 'high'] as const
const LOW_TO_MAX = [...LOW_TO_HIGH, 'xhigh', 'max'] as const

/** The first matching rule wins, so narrower ones come first. */
const REASONING_RULES: readonly ReasoningRule[] = [
  { pattern: /^(?:o1(?!-mini|-preview)|o3|o4-mini)(?!.*deep-research)(?=-|$)/, efforts: LOW_TO_HIGH },
  { pattern: /^gpt-oss/, efforts: LOW_TO_HIGH },
  { pattern: /^gpt-5-pro/, efforts: ['high'] },
  { pattern: /^gpt-5-codex/, efforts: LOW_TO_HIGH },
  { pattern: /^gpt-5(?![.-]\d(?!\d))(?!.*chat)/, efforts: ['minimal', ...LOW_TO_HIGH] },
  { pattern: /^gpt-5[.-]1-codex-max/, efforts: [...LOW_TO_HIGH, 'xhigh'] },
  { pattern: /^gpt-5[.-]1-codex/, efforts: LOW_TO_HIGH },
  { pattern: /^gpt-5[.-]1(?!.*chat)/, efforts: ['none', ...LOW_TO_HIGH] },
  { pattern: /^gpt-5[.-]\d+-pro/, efforts: ['medium', 'high', 'xhigh'] },
  { pattern: /^gpt-5[.-]\d+-codex/, efforts: [...LOW_TO_HIGH, 'xhigh'] },
  { pattern: /^gpt-5[.-][2-9](?!.*chat)/, efforts: ['none', ...LOW_TO_HIGH, 'xhigh'] },

  { pattern: /^gpt-[6-9]/, efforts: LOW_TO_MAX },

  { pattern: /^claude-[a-z]+-[5-9]/, efforts: LOW_TO_MAX },
  { pattern: /^claude-opus-4[.-][7-9]/, efforts: LOW_TO_MAX, toggle: true },
  { pattern: /^claude-[a-z]+-4[.-][6-9]/, efforts: [...LOW_TO_HIGH, 'max'], toggle: true },
  { pattern: /^claude-opus-4(?![.-][5-9])/, toggle: true, budget: { min: 1024, max: 32000 } },
  { pattern: /^claude-(?:3[.-]7-sonnet|[a-z]+-4)/, toggle: true, budget: { min: 1024, max: 64000 } },

  { pattern: /^gemini-3(?:[.-][0-6])?-flash/, efforts: ['minimal', ...LOW_TO_HIGH] },
  { pattern: /^gemini-3-pro/, efforts: ['low', 'high'] },
  { pattern: /^gemini-[3-9]/, efforts: LOW_TO_HIGH },
  { pattern: /^gemini-2[.-]5-pro/, budget: { min: 128, max: 32768 } },
  { pattern: /^gemini-2[.-]5-flash-lite/, toggle: true, budget: { min: 512, max: 24576 } },
  { pattern: /^gemini-2[.-]5-flash/, toggle: true, budget: { min: 1, max: 24576 } },

  { pattern: /^grok-3-mini/, efforts: ['low', 'high'] },
  { pattern: /^grok-(?:4[.-][5-9]|[5-9])/, efforts: LOW_TO_HIGH },
  { pattern: /^grok-(?:4(?!.*non-reasoning)|code)/ },

  { pattern: /^(?:qwq|qvq)/ },
  { pattern: /^qwen3.*-thinking/, budget: { min: 1, max: 38912 } },
  {
    pattern:
      /^(?:qwen[3-9](?!.*(?:instruct|coder|omni|asr|tts))|qwen-(?:plus|turbo|flash)(?!.*(?:character|mt)))/,
    toggle: true,
    budget: { min: 1, max: 38912 },
  },

  { pattern: /^deepseek-(?:reasoner|r1)/ },
  { pattern: /^deepseek-(?:flash|v[4-9])/, efforts: ['low', 'high', 'max'], toggle: true },
  { pattern: /^deepseek-(?:chat|v3[.-][1-9])/, toggle: true },
  { pattern: /^glm-z1/ },
  { pattern: /^glm-5[.-][3-9]/, efforts: ['low', 'high', 'max'] },
  { pattern: /^glm-(?:4[.-][5-9]|[5-9])/, toggle: true },
  { pattern: /^kimi-k2-thinking/ },
  { pattern: /^kimi-k2[.-][5-9]/, toggle: true },
  { pattern: /^(?:doubao-)?seed-(?:1[.-][6-9]|2)(?!.*thinking)/, toggle: true },
  { pattern: /^mimo-v2/, toggle: true },
  { pattern: /^(?:kimi-k[3-9]|minimax-m\d|hy\d|hunyuan-t1|ernie-x1|step-[3-9]|ring-)/ },
  { pattern: /^(?:magistral|mistral-(?:medium|small))/, efforts: ['none', 'high'] },
  { pattern: /^sonar-deep-research/, efforts: LOW_TO_HIGH },
]

/** Models that don't reason, though their names may look like it. */
const NON_REASONING_GUARD = /embed|rerank|tts|whisper|image|ocr|moderation|non-reasoning|no-?think/
const GENERIC_REASONING_SHAPES = [/(?:^|-)(?:think|thinking|reasoner|reasoning|r1|o[1-9])(?:-|$)/]

function matchReasoningControls(
  rawModelId: string,
  rules: readonly ReasoningRule[],
): ReasoningControl[] | undefined {
  const matching = rules.filter((rule) => rule.pattern.test(getFamilyName(rawModelId)))
  const [vocabulary] = matching
  const budget = matching.find((rule) => rule.budget)?.budget
  const controls: ReasoningControl[] = []
  if (vocabulary?.efforts) controls.push({ kind: 'effort', values: [...vocabulary.efforts] })
  if (budget) controls.push({ kind: 'budget', min: budget.min, max: budget.max })
  if (vocabulary?.toggle) controls.push({ kind: 'toggle' })
  return controls.length ? controls : undefined
}

function matchReasoningMembership(rawModelId: string, rules: readonly ReasoningRule[]): boolean {
  const name = getFamilyName(rawModelId)
  if (NON_REASONING_GUARD.test(name)) return false
  return [...rules.map((rule) => rule.pattern), ...GENERIC_REASONING_SHAPES].some((pattern) =>
    pattern.test(name),
  )
}

export const inferReasoningControls = (modelId: string): ReasoningControl[] | undefined =>
  matchReasoningControls(modelId, REASONING_RULES)
export const inferReasoningMembership = (modelId: string): boolean =>
  matchReasoningMembership(modelId, REASONING_RULES)

export function inferCustomModelReasoning(
  modelId: string,
  wire?: WireProfile,
  { declaredReasoning = false } = {},
): RuntimeReasoning | undefined {
  if (!declaredReasoning && !inferReasoningMembership(modelId)) return undefined
  const controls = inferReasoningControls(modelId)
  if (!controls) return undefined
  return projectRuntimeReasoning({ controls, ...deriveLegacyReasoningFields(controls) }, wire)
}
