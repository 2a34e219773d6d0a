import type { Assistant, AssistantSettings } from '@shared/data/assistant'
import type { Model, ThinkingOption } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { hasWebSearch, reconcileWebSearchForModel } from '@shared/data/provider/reconcileForModel'
import { GlobeIcon, ImageIcon } from 'lucide-react'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, toast } from '@renderer/components/kit'
import { useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'
import i18n from '@renderer/i18n'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerTool } from '../panel/items'
import { useReasoningEffortTool } from './useReasoningEffortTool'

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
  const tellMissingSearch = useMissingSearchNotice()
  const thinking = useReasoningEffortTool(
    model,
    assistant?.settings.reasoning_effort,
    useCallback((effort: ThinkingOption) => onChange({ reasoning_effort: effort }), [onChange]),
  )
  return useMemo(() => {
    const change = (settings: Partial<AssistantSettings>) => () => void onChange(settings).catch(tellFailure)
    const { enableWebSearch = false, enableGenerateImage = false } = assistant?.settings ?? {}
    const canSearch = model && !reconcileWebSearchForModel(model, { enableWebSearch: true }, provider)
    return [
      ...(thinking && assistant ? [thinking] : []),
      {
        id: 'web-search',
        label: t('chat.input.web_search'),
        searchAliases: ['web search', 'internet'],
        icon: <GlobeIcon aria-hidden />,
        isActive: enableWebSearch,
        isDisabled: !assistant || (!canSearch && !enableWebSearch),
        disabledReason: model && t('chat.input.web_search_unavailable'),
        run: () => {
          change({ enableWebSearch: !enableWebSearch })()
          if (!enableWebSearch && model) tellMissingSearch(model)
        },
      },
      {
        id: 'generate-image',
        label: t('chat.input.generate_image'),
        searchAliases: ['generate image', 'picture'],
        icon: <ImageIcon aria-hidden />,
        isActive: enableGenerateImage,
        isDisabled: !assistant,
        run: paintingModelId
          ? change({ enableGenerateImage: !enableGenerateImage })
          : () => offerSettings(t('chat.input.generate_image_no_model'), '/settings/chat'),
      },
    ]
  }, [assistant, model, provider, paintingModelId, tellMissingSearch, thinking, onChange, t])
}

/** For assistants that may search, when they begin to or get another model: some have nobody who searches for them. */
export function useMissingSearchNotice(): (model: Model) => void {
  const { t } = useTranslation()
  const { providers } = useProviders()
  const [searchServiceId] = usePreference('chat.web_search.default_search_keywords_provider')
  return useCallback(
    (model) => {
      const provider = providers.find(({ id }) => id === model.providerId)
      // Models that can't use any switch the search off.
      const isOff = reconcileWebSearchForModel(model, { enableWebSearch: true }, provider) !== undefined
      if (!isOff && !hasWebSearch(model, provider, Boolean(searchServiceId)))
        offerSettings(t('chat.input.web_search_no_service'), '/settings/websearch')
    },
    [providers, searchServiceId, t],
  )
}

/** Says what is missing, and leads to where it is chosen. */
function offerSettings(title: string, path: string): void {
  const key = `composer:${path}`
  const open = () => {
    toast.closeToast(key)
    openRoute(path)
  }
  toast.warning({
    key,
    title,
    timeout: OFFER_MS,
    description: (
      <Button size="xs" variant="outline" onClick={open}>
        {i18n.t('common.go_to_settings')}
      </Button>
    ),
  })
}

/** Time enough to read it and to press. */
const OFFER_MS = 10_000
