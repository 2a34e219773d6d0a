import type { Agent } from '@shared/data/agent'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model/uniqueModelId'
import type { Preferences } from '@shared/data/preference'
import { BotIcon } from 'lucide-react'
import type { ReactElement } from 'react'

import { cn, EmojiIcon, ModelAvatar } from '../kit'

export type ResourceIconType = Preferences['ui.assistant_icon_type']

/** In the order in which menus offer them. */
export const RESOURCE_ICON_TYPE_OPTIONS: readonly ResourceIconType[] = ['emoji', 'model', 'none']
export const RESOURCE_ICON_TYPE_LABEL_KEYS: Record<ResourceIconType, string> = {
  emoji: 'assistants.icon.types.emoji',
  model: 'assistants.icon.types.model',
  none: 'assistants.icon.types.none',
}

const SIZE = 24
const FONT_SIZE = 14
const DEFAULT_AGENT_EMOJI = '😀'

function modelOf(modelId: string | null | undefined, name: string | null | undefined) {
  if (!modelId) return undefined
  const parsed = isUniqueModelId(modelId) ? parseUniqueModelId(modelId) : undefined
  return { id: modelId, name: name || (parsed?.modelId ?? modelId), providerId: parsed?.providerId }
}

function renderFallbackAssistantIcon(emoji: string | null | undefined): ReactElement {
  if (emoji) return <EmojiIcon emoji={emoji} size={SIZE} fontSize={FONT_SIZE} className="mr-0" />
  return (
    <span
      data-ui="chat.render-fallback-assistant-icon"
      className="flex size-6 shrink-0 items-center justify-center rounded-full bg-secondary text-icon"
    >
      <BotIcon aria-hidden size={FONT_SIZE} />
    </span>
  )
}

interface AssistantLook {
  emoji?: string | null
  modelId?: string | null
  modelName?: string | null
}

/** As the user chose icons to be; nothing for "none". */
export function renderAssistantEntityIcon(
  iconType: ResourceIconType,
  { emoji, modelId, modelName }: AssistantLook,
  fallbackModelId?: string | null,
): ReactElement | null {
  if (iconType === 'none') return null
  const model = modelOf(modelId || fallbackModelId, modelName)
  if (iconType !== 'model' || !model) return renderFallbackAssistantIcon(emoji)
  return <ModelAvatar model={model} size={SIZE} className={cn('border border-border-subtle')} />
}

export function renderAgentEntityIcon(
  iconType: ResourceIconType,
  agent: (Pick<Agent, 'configuration' | 'model'> & { modelName?: string | null }) | null | undefined,
  fallbackModelId?: string | null,
): ReactElement | null {
  if (iconType === 'none') return null
  const model = modelOf(agent?.model || fallbackModelId, agent?.modelName)
  if (iconType === 'model' && model) return <ModelAvatar model={model} size={SIZE} />
  const emoji = agent?.configuration?.avatar || DEFAULT_AGENT_EMOJI
  return <EmojiIcon emoji={emoji} size={SIZE} fontSize={FONT_SIZE} className="mr-0" />
}
