import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Switch } from '@renderer/components/kit'
import {
  SettingGroup,
  SettingRow,
  SettingsContentColumn,
  SettingSelect,
  SettingSwitch,
  useSetting,
} from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'
import { formatList } from '@renderer/i18n/formats'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

import { SelectionActionsList } from './SelectionActionsList'
import { SelectionFilterListModal } from './SelectionFilterListModal'

const TRIGGER_MODES = ['selected', 'ctrlkey', 'shortcut'] as const
const FILTER_MODES = ['default', 'whitelist', 'blacklist'] as const

/** What can be done with text that is selected in other programs, and when it is offered. */
export function SelectionAssistantSettings() {
  const { t } = useTranslation()
  const { data: isSupported, error } = useIpcQuery('selection.is_supported')
  const [isEnabled, setIsEnabled] = useSetting('feature.selection.enabled')
  return (
    <SettingsContentColumn title={t('settings.menu.selection_assistant')}>
      <SettingGroup>
        <SettingRow
          label={t('selection.settings.enable.title')}
          help={
            isSupported === false
              ? t('selection.settings.enable.unsupported')
              : t('selection.settings.enable.help')
          }
          error={error && formatErrorMessage(error)}
        >
          {(field) => (
            <Switch
              {...field}
              size="sm"
              checked={isEnabled && isSupported !== false}
              disabled={!isSupported}
              onCheckedChange={(isOn) => void setIsEnabled(isOn)}
            />
          )}
        </SettingRow>
      </SettingGroup>
      {isSupported && isEnabled && <WhenAndHow />}
      {isSupported && isEnabled && <SelectionActionsList />}
    </SettingsContentColumn>
  )
}

function WhenAndHow() {
  const { t } = useTranslation()
  const [triggerMode] = usePreference('feature.selection.trigger_mode')
  const [shortcut] = usePreference('shortcut.selection.capture_text')
  const [filterMode] = usePreference('feature.selection.filter_mode')
  const [filterList, storeFilterList] = useSetting('feature.selection.filter_list')
  const [isListOpen, setIsListOpen] = useState(false)
  const hasNoShortcut = triggerMode === 'shortcut' && shortcut.binding.length === 0
  return (
    <SettingGroup>
      <SettingSelect
        preference="feature.selection.trigger_mode"
        label={t('selection.settings.trigger_mode.label')}
        help={
          triggerMode === 'shortcut' && (
            <Button
              variant="link"
              size="xs"
              onClick={() => openSettingsTab('/settings/shortcut?command=selection.capture_text')}
            >
              {t(
                hasNoShortcut
                  ? 'selection.settings.trigger_mode.set_shortcut'
                  : 'selection.settings.trigger_mode.change_shortcut',
              )}
            </Button>
          )
        }
        options={TRIGGER_MODES.map((value) => ({
          value,
          label: t(`selection.settings.trigger_mode.${value}`),
        }))}
      />
      <SettingSelect
        preference="feature.selection.filter_mode"
        label={t('selection.settings.filter_mode.label')}
        options={FILTER_MODES.map((value) => ({
          value,
          label: t(`selection.settings.filter_mode.${value}`),
        }))}
      />
      {filterMode !== 'default' && (
        <SettingRow
          label={t('selection.settings.filter_modal.title')}
          help={
            filterMode === 'whitelist' && filterList.length === 0
              ? t('selection.settings.filter_mode.empty')
              : formatList(filterList)
          }
        >
          <Button size="sm" variant="outline" onClick={() => setIsListOpen(true)}>
            {t('selection.settings.filter_mode.edit')}
          </Button>
          <SelectionFilterListModal
            open={isListOpen}
            onClose={() => setIsListOpen(false)}
            filterList={filterList}
            onSave={storeFilterList}
          />
        </SettingRow>
      )}
      <SettingSwitch preference="feature.selection.compact" label={t('selection.settings.compact')} />
      <SettingSwitch
        preference="feature.selection.follow_toolbar"
        label={t('selection.settings.follow_toolbar')}
      />
      <SettingSwitch
        preference="feature.selection.remember_win_size"
        label={t('selection.settings.remember_win_size')}
      />
    </SettingGroup>
  )
}
