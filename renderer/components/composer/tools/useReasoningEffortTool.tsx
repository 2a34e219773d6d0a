import { deriveThinkingOptions, type Model, type ThinkingOption } from '@shared/data/model'
import { LightbulbIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerTool } from '../panel/items'

/** How long the model thinks before it answers; nothing where that can't be chosen. */
export function useReasoningEffortTool(
  model: Model | undefined,
  effort: ThinkingOption = 'default',
  onChange: (effort: ThinkingOption) => Promise<unknown>,
): ComposerTool | undefined {
  const { t } = useTranslation()
  return useMemo(() => {
    const efforts = model && deriveThinkingOptions(model)
    if (!efforts) return undefined
    // Where there are no levels, "auto" is the way to switch it on.
    const isSwitch = efforts.every((option) => ['default', 'none', 'auto'].includes(option))
    const nameOf = (option: ThinkingOption) =>
      t(`chat.input.reasoning_efforts.${isSwitch && option === 'auto' ? 'on' : option}`)
    return {
      id: 'reasoning-effort',
      label: t('chat.input.reasoning_effort'),
      description: nameOf(effort),
      searchAliases: ['reasoning', 'effort'],
      icon: <LightbulbIcon aria-hidden />,
      isActive: effort !== 'default',
      items: efforts.map((option) => ({
        id: `reasoning-effort:${option}`,
        label: nameOf(option),
        isActive: option === effort,
        run: () => void onChange(option).catch(tellFailure),
      })),
    }
  }, [model, effort, onChange, t])
}
