import type { Settings } from '@anthropic-ai/claude-agent-sdk'

import { parseUniqueModelId } from '@shared/data/model'

import { assumeInputWindow } from '../../ai/context/budgets'
import { modelService } from '../../data/model/ModelService'

const MIN_AUTO_COMPACT_WINDOW = 100_000
const MAX_AUTO_COMPACT_WINDOW = 1_000_000

/** What the program would otherwise decide by itself, or read in files that we don't let it read. */
export function buildProgramSettings(modelId: string): Settings {
  const names = parseUniqueModelId(modelId)
  const contextWindow = assumeInputWindow(modelService.getByKey(names.providerId, names.modelId))
  return {
    // It takes every model that it doesn't know for one of a million tokens.
    autoCompactWindow: Math.min(Math.max(contextWindow, MIN_AUTO_COMPACT_WINDOW), MAX_AUTO_COMPACT_WINDOW),
    cleanupPeriodDays: 36_500,
    skipWebFetchPreflight: true,
    useAutoModeDuringPlan: false,
    disableAutoMode: 'disable',
    // A skill is read, and runs nothing by being read.
    disableSkillShellExecution: true,
    // Agents have a memory of ours, and what they commit is the person's.
    autoMemoryEnabled: false,
    attribution: false,
  }
}
