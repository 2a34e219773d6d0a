import { useTranslation } from 'react-i18next'

import { NoticeRow } from './NoticeRow'

/** The model has answered without the tools of an MCP server, which was still starting or could not be reached. */
export function MissingToolsBlock({ serverName }: { serverName: string }) {
  const { t } = useTranslation()
  return <NoticeRow>{t('chat.missing_tools', { name: serverName })}</NoticeRow>
}
