import { useTranslation } from 'react-i18next'

import { useResolvedCommand } from '@renderer/command'
import {
  Button,
  isLinux,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  toast,
} from '@renderer/components/kit'
import {
  SettingGroup,
  SettingRow,
  SettingsContentColumn,
  SettingToggle,
  useSetting,
} from '@renderer/components/settings'
import { useAssistants } from '@renderer/hooks/assistants'
import { useDefaultModel } from '@renderer/hooks/models'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { ipcApi } from '@renderer/services/ipcApi'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

import { AssistantOption } from './AssistantOption'

/** The small window that answers from any program. */
export function QuickAssistantSettings() {
  const { t } = useTranslation()
  const [isEnabled, setIsEnabled] = useSetting('feature.quick_assistant.enabled')
  const [opensByTray, setOpensByTray] = useSetting('feature.quick_assistant.open_on_tray_click')
  const [, setHasTray] = useSetting('app.tray.enabled')

  const handleEnableQuickAssistant = async (enable: boolean) => {
    if (!(await setIsEnabled(enable))) return
    if (!enable) void ipcApi.request('quick_assistant.close')
    else if (opensByTray) await setHasTray(true)
    else toast.info({ title: t('settings.quickAssistant.use_shortcut_to_show'), timeout: 4000 })
  }
  const chooseTray = async (next: boolean) => {
    // Without the icon there would be nothing to click.
    if ((await setOpensByTray(next)) && next) await setHasTray(true)
  }
  return (
    <SettingsContentColumn title={t('settings.menu.quick_assistant')}>
      <SettingGroup>
        <SettingToggle
          label={t('settings.quickAssistant.enable')}
          help={t('settings.quickAssistant.help')}
          isOn={isEnabled}
          onChange={handleEnableQuickAssistant}
        />
        <Shortcut isEnabled={isEnabled} />
        {isLinux && (
          <SettingToggle
            label={t('settings.quickAssistant.click_tray')}
            isOn={opensByTray}
            disabled={!isEnabled}
            onChange={chooseTray}
          />
        )}
        <AssistantPicker />
      </SettingGroup>
    </SettingsContentColumn>
  )
}

/** Which keys open it, and whether the desktop lets them. */
function Shortcut({ isEnabled }: { isEnabled: boolean }) {
  const { t } = useTranslation()
  const { shortcutLabel } = useResolvedCommand('quick_assistant.toggle')
  const { state, keys } = useSharedCacheValue('shortcut.global_states')?.['quick_assistant.toggle'] ?? {}
  return (
    <SettingRow
      label={t('settings.quickAssistant.shortcut')}
      help={isEnabled && state === 'unsupported' && t('settings.shortcuts.only_inside')}
      error={isEnabled && state === 'refused' && t('settings.shortcuts.system_conflict')}
    >
      <Button
        variant="outline"
        size="sm"
        // That page has its row only while it works.
        disabled={!isEnabled}
        onClick={() => openSettingsTab('/settings/shortcut?command=quick_assistant.toggle')}
      >
        {keys ?? shortcutLabel ?? t('settings.quickAssistant.no_shortcut')}
      </Button>
    </SettingRow>
  )
}

function AssistantPicker() {
  const { t } = useTranslation()
  const [assistantId, setAssistantId] = useSetting('feature.quick_assistant.assistant_id')
  const { assistants } = useAssistants()
  const { quickModel } = useDefaultModel()
  const firstId = assistants[0]?.id
  const chosen = assistants.find(({ id }) => id === assistantId)?.id ?? firstId
  return (
    <SettingRow label={t('settings.quickAssistant.assistant')}>
      {(field) => (
        <Select value={chosen ?? ''} onValueChange={(id) => void setAssistantId(id)}>
          <SelectTrigger {...field} size="sm" className="max-w-full min-w-64">
            <SelectValue />
          </SelectTrigger>
          <SelectContent align="end">
            {assistants.map((assistant) => (
              <SelectItem key={assistant.id} value={assistant.id} textValue={assistant.name}>
                <AssistantOption assistant={assistant} firstAssistantId={firstId} defaultModel={quickModel} />
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </SettingRow>
  )
}
