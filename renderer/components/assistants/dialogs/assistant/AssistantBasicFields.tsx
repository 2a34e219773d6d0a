import type { Model } from '@shared/data/model'
import { useTranslation } from 'react-i18next'

import { isChatModel } from '@renderer/hooks/models'

import { Input, TextareaInput } from '../../../kit'
import { SettingGroup, SettingRow } from '../../../settings'
import { EmojiAvatarPicker } from '../fields/EmojiAvatarPicker'
import { GroupField } from '../fields/GroupField'
import { ModelField } from '../fields/ModelField'
import type { AssistantFieldsProps } from './AssistantEditDialog'

/** Their makers advise other temperatures than usual. */
const TEMPERATURES: readonly [name: string, temperature: number][] = [
  ['kimi-k2', 0.6],
  ['moonshot', 0.3],
]

export function AssistantBasicFields({ values, change }: AssistantFieldsProps) {
  const { t } = useTranslation()
  const { name, emoji, description, modelId, groupId, settings } = values
  const chooseModel = (model: Model | undefined) => {
    const advised = TEMPERATURES.find(([part]) => model?.name.toLowerCase().includes(part))
    change({
      modelId: model?.id ?? null,
      ...(advised && { settings: { ...settings, temperature: advised[1] } }),
    })
  }
  return (
    <SettingGroup data-ui="resource-catalog.assistant-basic-fields">
      <SettingRow label={t('common.avatar')}>
        <EmojiAvatarPicker value={emoji} fallback="💬" onChange={(next) => change({ emoji: next })} />
      </SettingRow>
      <SettingRow label={t('common.name')} error={!name.trim() && t('common.required_field')}>
        {(field) => (
          <Input
            {...field}
            value={name}
            aria-invalid={!name.trim()}
            placeholder={t('library.config.basic.field.name.placeholder')}
            className="w-72 max-w-full"
            onChange={(event) => change({ name: event.target.value })}
          />
        )}
      </SettingRow>
      <SettingRow label={t('common.description')}>
        {(field) => (
          <TextareaInput
            {...field}
            value={description}
            rows={2}
            placeholder={t('library.config.basic.field.description.placeholder')}
            className="min-h-0 w-72 max-w-full"
            onValueChange={(next) => change({ description: next })}
          />
        )}
      </SettingRow>
      <SettingRow label={t('common.model')}>
        {(field) => (
          <ModelField
            {...field}
            value={modelId}
            filter={isChatModel}
            noneLabel={t('common.none')}
            className="w-72 max-w-full"
            onChange={chooseModel}
          />
        )}
      </SettingRow>
      <SettingRow label={t('library.config.basic.group')}>
        {({ id }) => (
          <GroupField
            id={id}
            entityType="assistant"
            value={groupId}
            onChange={(next) => change({ groupId: next })}
          />
        )}
      </SettingRow>
    </SettingGroup>
  )
}
