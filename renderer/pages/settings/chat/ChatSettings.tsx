import { nameKeys } from '@shared/command'
import { isGenerateImageModel } from '@shared/data/model'
import type { SendShortcut } from '@shared/data/preference'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { isMac } from '@renderer/components/kit'
import {
  SettingAddress,
  SettingGroup,
  SettingNumber,
  SettingsContentColumn,
  SettingSelect,
  SettingSwitch,
  SettingText,
  SettingTextArea,
  useSetting,
} from '@renderer/components/settings'
import { SettingModel } from '@renderer/components/settings/SettingModel'

/** What holds for all conversations; assistants may have settings of their own. */
export function ChatSettings() {
  const { t } = useTranslation()
  const [namesChats] = useSetting('topic.naming.enabled')
  return (
    <SettingsContentColumn title={t('settings.menu.chat')}>
      <SettingGroup title={t('settings.chat.models')}>
        <SettingModel
          preference="chat.default_model_id"
          label={t('settings.chat.default_model')}
          help={t('settings.chat.default_model_help')}
          noneLabel={t('settings.chat.no_model')}
        />
        <SettingModel
          preference="feature.quick_assistant.model_id"
          label={t('settings.chat.small_model')}
          help={t('settings.chat.small_model_help')}
          noneLabel={t('settings.chat.default_model')}
        />
        <SettingModel
          preference="feature.paintings.default_model_id"
          filter={isGenerateImageModel}
          label={t('settings.chat.painting_model')}
          help={t('settings.chat.painting_model_help')}
          noneLabel={t('settings.chat.no_painting_model')}
        />
      </SettingGroup>
      <SettingGroup title={t('settings.chat.writing')}>
        <SettingSelect
          preference="chat.input.send_shortcut"
          label={t('settings.chat.send_shortcut')}
          options={SEND_SHORTCUTS.map((value) => ({
            value,
            label: nameKeys(value.split('+'), isMac).join(' + '),
          }))}
        />
        <SettingSwitch
          preference="chat.message.render_as_markdown"
          label={t('settings.chat.render_as_markdown')}
        />
        <SettingSwitch
          preference="chat.input.show_estimated_tokens"
          label={t('settings.chat.estimated_tokens')}
        />
      </SettingGroup>
      <SettingGroup title={t('settings.chat.answers')}>
        <SettingSwitch
          preference="chat.message.thought.auto_collapse"
          label={t('settings.chat.collapse_thoughts')}
        />
        <SettingSwitch
          preference="chat.message.math.single_dollar"
          label={t('settings.chat.single_dollar')}
          help={t('settings.chat.single_dollar_help')}
        />
        <SettingSelect
          preference="chat.message.multi_model.style"
          label={t('settings.chat.several')}
          options={LAYOUTS.map((value) => ({ value, label: t(`chat.message.layout.${value}`) }))}
        />
        <SettingSwitch preference="chat.narrow_mode" label={t('settings.chat.narrow')} />
        <SettingText
          preference="chat.link.icon_services"
          label={t('settings.chat.icon_services')}
          help={t('settings.chat.icon_services_help')}
          check={(text) => (namesHosts(text) ? undefined : t('settings.chat.icon_services_invalid'))}
          input={{ placeholder: 'https://icons.example.com/{host}' }}
        />
        <SettingSwitch preference="chat.message.confirm_delete" label={t('settings.chat.confirm_delete')} />
      </SettingGroup>
      <LookSettings />
      <SettingGroup title={t('settings.chat.code')}>
        <SettingSwitch preference="chat.code.fancy_block" label={t('settings.chat.special_blocks')} />
        <CodeTheme preference="chat.code.theme_light" label={t('settings.chat.theme_light')} />
        <CodeTheme preference="chat.code.theme_dark" label={t('settings.chat.theme_dark')} />
        <SettingSwitch preference="chat.code.line_numbers" label={t('settings.chat.line_numbers')} />
        <SettingSwitch preference="chat.code.wrap" label={t('settings.chat.wrap_code')} />
        <SettingAddress
          preference="chat.code.plantuml_server"
          label={t('settings.chat.plantuml')}
          help={t('settings.chat.plantuml_help')}
          input={{ type: 'url', placeholder: 'http://localhost:8080' }}
        />
      </SettingGroup>
      <SettingGroup title={t('settings.chat.names')}>
        <SettingSwitch preference="topic.naming.enabled" label={t('settings.chat.name_chats')} />
        {namesChats && (
          <>
            <SettingModel
              preference="topic.naming.model_id"
              label={t('settings.chat.naming_model')}
              noneLabel={t('settings.chat.small_model')}
            />
            <SettingTextArea
              preference="topic.naming_prompt"
              label={t('settings.chat.naming_prompt')}
              placeholder={t('settings.chat.naming_prompt_default')}
            />
          </>
        )}
      </SettingGroup>
      <ContextSettings />
    </SettingsContentColumn>
  )
}

const SEND_SHORTCUTS: readonly SendShortcut[] = [
  'Enter',
  isMac ? 'Command+Enter' : 'Ctrl+Enter',
  'Shift+Enter',
  'Alt+Enter',
]

const namesHosts = (services: string) =>
  services.split(/\s+/).every((service) => !service || service.includes('{host}'))

const LAYOUTS = ['horizontal', 'vertical', 'fold', 'grid'] as const
/** All that the slider of the appearance has. */
const SIZES = Array.from({ length: 11 }, (_, index) => index + 12)

function LookSettings() {
  const { t } = useTranslation()
  return (
    <SettingGroup title={t('settings.chat.look')}>
      <SettingSelect
        preference="chat.message.font"
        label={t('settings.chat.font')}
        options={[
          { value: 'system', label: t('settings.chat.font_system') },
          { value: 'serif', label: t('settings.chat.font_serif') },
        ]}
      />
      <SettingSelect
        preference="chat.message.font_size"
        label={t('settings.chat.font_size')}
        options={SIZES.map((value) => ({ value, label: value }))}
      />
      <SettingSelect
        preference="chat.message.style"
        label={t('settings.chat.style')}
        options={[
          { value: 'plain', label: t('settings.chat.style_plain') },
          { value: 'bubble', label: t('settings.chat.style_bubble') },
        ]}
      />
      <SettingSwitch preference="chat.message.show_outline" label={t('settings.chat.outline')} />
      <SettingSelect
        preference="chat.message.navigation_mode"
        label={t('settings.chat.navigation')}
        options={[
          { value: 'none', label: t('settings.chat.navigation_none') },
          { value: 'anchor', label: t('settings.chat.navigation_anchor') },
          { value: 'buttons', label: t('settings.chat.navigation_buttons') },
        ]}
      />
    </SettingGroup>
  )
}

interface CodeThemeProps {
  preference: 'chat.code.theme_light' | 'chat.code.theme_dark'
  label: string
}

/** Their names are those of their makers. */
function CodeTheme({ preference, label }: CodeThemeProps) {
  const [themes, setThemes] = useState<readonly { id: string; displayName: string }[]>([])
  useEffect(() => {
    void import('shiki/themes').then(({ bundledThemesInfo }) => setThemes(bundledThemesInfo))
  }, [])
  return (
    <SettingSelect
      preference={preference}
      label={label}
      options={themes.map(({ id, displayName }) => ({ value: id, label: displayName }))}
    />
  )
}

/** What happens when a conversation grows too long for its model. */
function ContextSettings() {
  const { t } = useTranslation()
  const [isManaged] = useSetting('chat.context_settings.enabled')
  const [isCompressed] = useSetting('chat.context_settings.compress.enabled')
  return (
    <SettingGroup title={t('settings.chat.context.title')}>
      <SettingSwitch
        preference="chat.context_settings.enabled"
        label={t('settings.chat.context.enabled')}
        help={t('settings.chat.context.enabled_help')}
      />
      {isManaged && (
        <>
          <SettingSwitch
            preference="chat.context_settings.compress.enabled"
            label={t('settings.chat.context.compress')}
            help={t('settings.chat.context.compress_help')}
          />
          {isCompressed && (
            <SettingModel
              preference="chat.context_settings.compress.model_id"
              label={t('settings.chat.context.model')}
              noneLabel={t('settings.chat.context.same_model')}
            />
          )}
          <SettingNumber
            preference="chat.context_settings.truncate_threshold"
            label={t('settings.chat.context.threshold')}
            help={t('settings.chat.context.threshold_help')}
            min={4000}
            max={1_000_000}
            step={1000}
          />
        </>
      )}
    </SettingGroup>
  )
}
