import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingSwitch, useSetting } from '@renderer/components/settings'
import { telling } from '@renderer/services/tellFailure'

import { FolderRow } from './FolderRow'

/** How exported texts look, and which exports the menus of messages and conversations offer. */
export function ExportSettings() {
  const { t } = useTranslation()
  const say = (name: string) => t(`settings.data.export.${name}`)
  return (
    <>
      <SettingGroup title={say('title')}>
        <MarkdownFolder />
        <SettingSwitch
          preference="data.export.markdown.use_topic_naming_for_message_title"
          label={say('title_by_model')}
          help={say('title_by_model_help')}
        />
        <SettingSwitch preference="data.export.markdown.show_model_name" label={say('model_name')} />
        <SettingSwitch preference="data.export.markdown.show_model_provider" label={say('service_name')} />
        <SettingSwitch preference="data.export.markdown.force_dollar_math" label={say('dollar_formulas')} />
        <SettingSwitch preference="data.export.markdown.exclude_citations" label={say('no_sources')} />
        <SettingSwitch preference="data.export.markdown.standardize_citations" label={say('footnotes')} />
      </SettingGroup>
      <SettingGroup title={say('menus')}>
        {MENUS.map(([name, text]) => (
          <SettingSwitch
            key={name}
            preference={`data.export.menu.${name}`}
            label={t(`chat.topics.export.${text}`)}
          />
        ))}
      </SettingGroup>
    </>
  )
}

/** With the texts of the menus, in their order. */
const MENUS = [
  ['image', 'image'],
  ['markdown', 'md.label'],
  ['markdown_reason', 'md.reason'],
  ['docx', 'word'],
  ['obsidian', 'obsidian'],
  ['notion', 'notion'],
  ['yuque', 'yuque'],
  ['joplin', 'joplin'],
  ['siyuan', 'siyuan'],
] as const

/** Without one each export asks where to. */
function MarkdownFolder() {
  const { t } = useTranslation()
  const [folder, store] = useSetting('data.export.markdown.path')
  const choose = telling(async () => {
    const chosen = await window.api.file.selectFolder()
    if (chosen) await store(chosen)
  }, 'settings.save_failed')
  return (
    <FolderRow
      label={t('settings.data.export.folder')}
      folder={folder}
      noneText={t('settings.data.export.folder_unset')}
      onChoose={choose}
      onClear={() => store('')}
    />
  )
}
