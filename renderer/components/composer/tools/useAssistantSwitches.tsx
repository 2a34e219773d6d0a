import type { Assistant, AssistantSettings } from '@shared/data/assistant'
import { deriveThinkingOptions, type Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { reconcileWebSearchForModel } from '@shared/data/provider/reconcileForModel'
import { GlobeIcon, ImageIcon, LightbulbIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'

import type { ComposerTool } from '../panel/items'

interface SwitchesOptions {
  assistant?: Assistant
  model?: Model
  provider?: Provider
  onChange: (settings: Partial<AssistantSettings>) => Promise<unknown>
}

/** What an assistant may do besides writing, switched on and off where it is used. */
export function useAssistantSwitches({
  assistant,
  model,
  provider,
  onChange,
}: SwitchesOptions): ComposerTool[] {
  const { t } = useTranslation()
  const [paintingModelId] = usePreference('feature.paintings.default_model_id')
  return useMemo(() => {
    const change = (settings: Partial<AssistantSettings>) => () =>
      void onChange(settings).catch((error: unknown) => toast.error(formatErrorMessage(error)))
    const { enableWebSearch = false, enableGenerateImage = false } = assistant?.settings ?? {}
    const canSearch = model && !reconcileWebSearchForModel(model, { enableWebSearch: true }, provider)
    const effort = assistant?.settings.reasoning_effort ?? 'default'
    const efforts = model && deriveThinkingOptions(model)
    const thinking: ComposerTool = {
      id: 'reasoning-effort',
      label: t('chat.input.reasoning_effort'),
      description: efforts && t(`chat.input.reasoning_efforts.${effort}`),
      searchAliases: ['reasoning', 'effort'],
      icon: <LightbulbIcon aria-hidden />,
      isActive: effort !== 'default',
      items: (efforts ?? []).map((option) => ({
        id: `reasoning-effort:${option}`,
        label: t(`chat.input.reasoning_efforts.${option}`),
        isActive: option === effort,
        run: change({ reasoning_effort: option }),
      })),
    }
    return [
      ...(efforts && assistant ? [thinking] : []),
      {
        id: 'web-search',
        label: t('chat.input.web_search'),
        searchAliases: ['web search', 'internet'],
        icon: <GlobeIcon aria-hidden />,
        isActive: enableWebSearch,
        isDisabled: !assistant || (!canSearch && !enableWebSearch),
        disabledReason: model && t('chat.input.web_search_unavailable'),
        run: change({ enableWebSearch: !enableWebSearch }),
      },
      {
        id: 'generate-image',
        label: t('chat.input.generate_image'),
        searchAliases: ['generate image', 'picture'],
        icon: <ImageIcon aria-hidden />,
        isActive: enableGenerateImage,
        isDisabled: !assistant || !paintingModelId,
        disabledReason: paintingModelId ? undefined : t('chat.input.generate_image_no_model'),
        run: change({ enableGenerateImage: !enableGenerateImage }),
      },
    ]
  }, [assistant, model, provider, paintingModelId, onChange, t])
}
