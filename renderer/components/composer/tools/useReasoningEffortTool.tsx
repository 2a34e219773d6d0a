import { deriveThinkingOptions, type Model, type ThinkingOption } from '@shared/data/model'
import { LightbulbIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { tellFailure } from '../../error/tellFailure'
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
    return {
      id: 'reasoning-effort',
      label: t('chat.input.reasoning_effort'),
      description: t(`chat.input.reasoning_efforts.${effort}`),
      searchAliases: ['reasoning', 'effort'],
      icon: <LightbulbIcon aria-hidden />,
      isActive: effort !== 'default',
      items: efforts.map((option) => ({
        id: `reasoning-effort:${option}`,
        label: t(`chat.input.reasoning_efforts.${option}`),
        isActive: option === effort,
        run: () => void onChange(option).catch(tellFailure),
      })),
    }
  }, [model, effort, onChange, t])
}
