import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow, SettingSwitch } from '@renderer/components/settings'
import { usePreference } from '@renderer/hooks/usePreference'
import { telling } from '@renderer/services/tellFailure'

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
  const [folder, store] = usePreference('data.export.markdown.path')
  const keep = (choose: () => Promise<string | null | undefined> | string) =>
    telling(
      async () => {
        const chosen = await choose()
        if (chosen != null) await store(chosen)
      },
      'settings.save_failed',
      'Failed to store the folder of exports',
    )
  return (
    <SettingRow
      label={t('settings.data.export.folder')}
      help={
        folder ? (
          <span className="font-mono break-all select-text">{folder}</span>
        ) : (
          t('settings.data.export.folder_unset')
        )
      }
    >
      <span className="flex gap-2">
        {folder && (
          <Button variant="outline" size="sm" onClick={() => void keep(() => '')()}>
            {t('settings.data.local.directory.stop')}
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => void keep(() => window.api.file.selectFolder())()}>
          {t('settings.data.local.directory.select')}
        </Button>
      </span>
    </SettingRow>
  )
}
