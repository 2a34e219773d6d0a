import { useTranslation } from 'react-i18next'

import { isAgentModel } from '@renderer/hooks/models'

import { usePermissionModeOptions } from '../../../composer/tools/agentTools'
import { EditableNumber, Input, OptionSelect, Switch, TextareaInput } from '../../../kit'
import { SettingGroup, SettingRow } from '../../../settings'
import { EmojiAvatarPicker } from '../fields/EmojiAvatarPicker'
import { ModelField } from '../fields/ModelField'
import type { AgentValues } from './agentValues'

interface AgentFieldsProps {
  values: AgentValues
  change: (changes: Partial<AgentValues>) => void
}

export function AgentBasicFields({ values, change }: AgentFieldsProps) {
  const { t } = useTranslation()
  const labelOf = (field: string) => t(`library.config.agent.field.${field}.label`)
  const permissionModes = usePermissionModeOptions()
  return (
    <SettingGroup data-ui="resource-catalog.agent-basic-fields">
      <SettingRow label={t('common.avatar')}>
        <EmojiAvatarPicker value={values.avatar} fallback="🤖" onChange={(avatar) => change({ avatar })} />
      </SettingRow>
      <SettingRow label={labelOf('name')} error={!values.name.trim() && t('common.required_field')}>
        {(field) => (
          <Input
            {...field}
            value={values.name}
            aria-invalid={!values.name.trim()}
            placeholder={t('library.config.agent.field.name.placeholder')}
            className="w-72 max-w-full"
            onChange={(event) => change({ name: event.target.value })}
          />
        )}
      </SettingRow>
      <SettingRow label={labelOf('description')}>
        {(field) => (
          <TextareaInput
            {...field}
            value={values.description}
            rows={2}
            placeholder={t('library.config.agent.field.description.placeholder')}
            className="min-h-0 w-72 max-w-full"
            onValueChange={(description) => change({ description })}
          />
        )}
      </SettingRow>
      <SettingRow label={labelOf('model')}>
        {(field) => (
          <ModelField
            {...field}
            value={values.model}
            filter={isAgentModel}
            className="w-72 max-w-full"
            onChange={(model) => model && change({ model: model.id })}
          />
        )}
      </SettingRow>
      <SettingRow label={labelOf('plan_model')}>
        {(field) => (
          <ModelField
            {...field}
            value={values.planModel}
            filter={isAgentModel}
            noneLabel={t('common.none')}
            className="w-72 max-w-full"
            onChange={(model) => change({ planModel: model?.id ?? null })}
          />
        )}
      </SettingRow>
      <SettingRow label={labelOf('small_model')}>
        {(field) => (
          <ModelField
            {...field}
            value={values.smallModel}
            filter={isAgentModel}
            noneLabel={t('common.none')}
            className="w-72 max-w-full"
            onChange={(model) => change({ smallModel: model?.id ?? null })}
          />
        )}
      </SettingRow>
      <SettingRow label={labelOf('permission_mode')}>
        {({ id }) => (
          <OptionSelect
            id={id}
            className="w-72 max-w-full"
            value={values.permissionMode}
            options={permissionModes}
            onValueChange={(permissionMode) => change({ permissionMode })}
          />
        )}
      </SettingRow>
      <SettingRow
        label={labelOf('heartbeat_enabled')}
        help={t('library.config.agent.field.heartbeat_enabled.help')}
      >
        {({ id }) => (
          <Switch
            id={id}
            size="sm"
            checked={values.hasHeartbeat}
            onCheckedChange={(hasHeartbeat) => change({ hasHeartbeat })}
          />
        )}
      </SettingRow>
      {values.hasHeartbeat && (
        <SettingRow label={labelOf('heartbeat_interval')}>
          {({ id }) => (
            <EditableNumber
              id={id}
              value={values.heartbeatInterval}
              min={1}
              max={1440}
              step={1}
              precision={0}
              changeOnBlur
              onChange={(interval) => interval !== null && change({ heartbeatInterval: interval })}
            />
          )}
        </SettingRow>
      )}
    </SettingGroup>
  )
}
