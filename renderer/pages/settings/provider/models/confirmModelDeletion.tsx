import type { Model, UniqueModelId } from '@shared/data/model'
import type { Preferences } from '@shared/data/preference'
import { useCallback } from 'react'

import { type ConfirmProps, popup } from '@renderer/components/kit'
import { SettingModel } from '@renderer/components/settings/SettingModel'
import { isChatModel } from '@renderer/hooks/models'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import i18n from '@renderer/i18n'
import { formatList, quoted } from '@renderer/i18n/formats'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { openRoute } from '@renderer/services/openRoute'
import { preferenceService } from '@renderer/services/PreferenceService'

/** What the application itself works with: these models are not deleted. */
const DEFAULTS = [
  { preference: 'chat.default_model_id', labelKey: 'settings.chat.default_model' },
  { preference: 'feature.quick_assistant.model_id', labelKey: 'settings.chat.small_model' },
  { preference: 'feature.translate.model_id', labelKey: 'settings.models.translate_model' },
] as const

interface ModelDeletion extends Pick<ConfirmProps, 'title' | 'content'> {
  isDoomed: (modelId: UniqueModelId) => boolean
  /** Nothing can go while one of them is needed. Otherwise that one stays, and the others go. */
  isWhole?: boolean
}

/** Asks whether models may go. Where something still works with one of them, the person can choose another at once. */
export async function confirmModelDeletion(deletion: ModelDeletion): Promise<boolean> {
  const { title, content, isDoomed, isWhole = false } = deletion
  const { t } = i18n
  const { items } = await dataApiService.get('/knowledge-bases', { query: {} })
  const bases = items.filter(({ embeddingModelId: id }) => id !== null && isDoomed(id as UniqueModelId))
  if (bases.length > 0) {
    const names = formatList(bases.map(({ name }) => quoted(name)))
    const wantsToSee = await popup.confirm({
      title: t('settings.models.in_use_knowledge', { names, count: bases.length }),
      content: t('settings.models.in_use_knowledge_help'),
      okText: t('settings.models.show_knowledge'),
    })
    if (wantsToSee) openRoute('/app/knowledge', { base: bases[0]!.id })
    return false
  }
  const used = findDefaults(
    await preferenceService.getMultipleRaw(DEFAULTS.map(({ preference }) => preference)),
    isDoomed,
  )
  if (used.length === 0) return popup.confirmDeletion({ title, content })
  return popup.confirmDeletion({
    title,
    content: (
      <div className="flex flex-col gap-3">
        <p>{t('settings.models.in_use_default')}</p>
        <OtherModels defaults={used} isDoomed={isDoomed} />
        <p>{content}</p>
      </div>
    ),
    width: 560,
    useIsWaiting: () => {
      const [ids] = useMultiplePreferences(DEFAULT_KEYS)
      return isWhole && findDefaults(ids, isDoomed).length > 0
    },
  })
}

type DefaultKey = (typeof DEFAULTS)[number]['preference']
const DEFAULT_KEYS = Object.fromEntries(DEFAULTS.map(({ preference }) => [preference, preference])) as {
  [Key in DefaultKey]: Key
}

const findDefaults = (ids: Pick<Preferences, DefaultKey>, isDoomed: ModelDeletion['isDoomed']) =>
  DEFAULTS.filter(({ preference }) => {
    const id = ids[preference]
    return id !== null && isDoomed(id)
  })

interface OtherModelsProps extends Pick<ModelDeletion, 'isDoomed'> {
  defaults: readonly (typeof DEFAULTS)[number][]
}

function OtherModels({ defaults, isDoomed }: OtherModelsProps) {
  const { t } = i18n
  const isLeft = useCallback((model: Model) => isChatModel(model) && !isDoomed(model.id), [isDoomed])
  return (
    <div className="rounded-lg border text-foreground">
      {defaults.map(({ preference, labelKey }) => (
        <SettingModel
          key={preference}
          preference={preference}
          label={t(labelKey)}
          filter={isLeft}
          noneLabel={t('settings.chat.no_model')}
        />
      ))}
    </div>
  )
}
