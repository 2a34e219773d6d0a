import type { Assistant } from '../assistant'
import type { AiUsageSource } from './pricing'

/** The assistant behind a request, with its name at that time. */
export const sourceSnapshotForAssistant = (assistant: Assistant | undefined): AiUsageSource | null =>
  assistant
    ? { type: 'assistant', id: assistant.id, name: assistant.name, icon: assistant.emoji || null }
    : null
