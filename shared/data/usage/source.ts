import type { Assistant } from '../assistant'
import type { AiUsageSource } from './pricing'

/** Who asked, as it was called then. */
export const sourceSnapshotForAssistant = (assistant: Assistant | undefined): AiUsageSource | null =>
  assistant
    ? { type: 'assistant', id: assistant.id, name: assistant.name, icon: assistant.emoji || null }
    : null
