import { useTranslation } from 'react-i18next'

import { SettingAddress, SettingGroup, SettingSwitch, SettingText } from '@renderer/components/settings'

const SECRET = { type: 'password', autoComplete: 'off', spellCheck: false } as const

/** What the exports to other programs need to know. */
export function NoteServiceSettings() {
  const { t } = useTranslation()
  const say = (name: string) => t(`notes.settings.services.${name}`)
  return (
    <>
      <SettingGroup title="Notion">
        <SettingText preference="data.integration.notion.api_key" label={say('api_key')} input={SECRET} />
        <SettingText preference="data.integration.notion.database_id" label={say('notion_database')} />
        <SettingText
          preference="data.integration.notion.page_name_key"
          label={say('notion_title_property')}
          input={{ placeholder: 'Name' }}
        />
        <SettingSwitch
          preference="data.integration.notion.export_reasoning"
          label={say('export_reasoning')}
        />
      </SettingGroup>
      <SettingGroup title="Joplin">
        <SettingAddress
          preference="data.integration.joplin.url"
          label={say('address')}
          input={{ placeholder: 'http://127.0.0.1:41184/' }}
        />
        <SettingText preference="data.integration.joplin.token" label={say('token')} input={SECRET} />
        <SettingSwitch
          preference="data.integration.joplin.export_reasoning"
          label={say('export_reasoning')}
        />
      </SettingGroup>
      <SettingGroup title={say('siyuan')}>
        <SettingAddress
          preference="data.integration.siyuan.api_url"
          label={say('address')}
          input={{ placeholder: 'http://127.0.0.1:6806' }}
        />
        <SettingText preference="data.integration.siyuan.token" label={say('token')} input={SECRET} />
        <SettingText preference="data.integration.siyuan.box_id" label={say('siyuan_notebook')} />
        <SettingText
          preference="data.integration.siyuan.root_path"
          label={say('siyuan_path')}
          input={{ placeholder: '/Vorelith' }}
        />
      </SettingGroup>
      <SettingGroup title={say('yuque')}>
        <SettingText preference="data.integration.yuque.token" label={say('token')} input={SECRET} />
        <SettingText preference="data.integration.yuque.repo_id" label={say('yuque_repository')} />
      </SettingGroup>
    </>
  )
}
