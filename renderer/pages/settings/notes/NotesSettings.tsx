import { useTranslation } from 'react-i18next'

import {
  SettingGroup,
  SettingsContentColumn,
  SettingSelect,
  SettingSwitch,
} from '@renderer/components/settings'

import { NotesFolderSetting } from './NotesFolderSetting'
import { NoteServiceSettings } from './NoteServiceSettings'

/** Where notes are, how they look, and the services that take texts from here. */
export function NotesSettings() {
  const { t } = useTranslation()
  const display = (name: string) => t(`notes.settings.display.${name}`)
  return (
    <SettingsContentColumn title={t('title.notes')}>
      <NotesFolderSetting />
      <SettingGroup title={t('notes.settings.display.title')}>
        <SettingSelect
          preference="feature.notes.default_view_mode"
          label={display('view_mode')}
          options={[
            { value: 'edit', label: t('notes.mode.edit') },
            { value: 'read', label: t('notes.mode.read') },
          ]}
        />
        <SettingSelect
          preference="feature.notes.default_edit_mode"
          label={display('edit_mode')}
          options={[
            { value: 'rich', label: display('edit_mode_rich') },
            { value: 'source', label: t('notes.mode.source') },
          ]}
        />
        <SettingSelect
          preference="feature.notes.font_family"
          label={display('font_title')}
          options={[
            { value: 'default', label: display('default_font') },
            { value: 'serif', label: display('serif_font') },
          ]}
        />
        <SettingSelect
          preference="feature.notes.font_size"
          label={display('font_size')}
          options={[
            { value: 14, label: display('font_size_small') },
            { value: 16, label: display('font_size_medium') },
            { value: 20, label: display('font_size_large') },
          ]}
        />
        <SettingSwitch preference="feature.notes.full_width" label={display('full_width')} />
        <SettingSwitch
          preference="feature.notes.show_table_of_contents"
          label={display('show_table_of_contents')}
        />
        <SettingSwitch preference="feature.notes.show_tab_status" label={display('show_tab_status')} />
      </SettingGroup>
      <NoteServiceSettings />
    </SettingsContentColumn>
  )
}
