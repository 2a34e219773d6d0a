import { useTranslation } from 'react-i18next'

import { SettingsMenu } from '@renderer/components/settings'
import { useRoutePath, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { ChannelDetail } from './ChannelDetail'
import { platforms } from './platforms'

const ROOT = '/settings/channels'

/** The bots through which agents answer in chat programs, a part of the page for each platform. */
export function ChannelsSettings() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useTabNavigate()
  const platform = platforms.find(({ type }) => path === `${ROOT}/${type}`) ?? platforms[0]!
  const items = platforms.map(({ type, icon: Icon }) => ({
    path: `${ROOT}/${type}`,
    label: t(`agent.channels.${type}.title`),
    icon: <Icon aria-hidden />,
  }))
  return (
    <div className="flex h-full min-w-0">
      <SettingsMenu
        label={t('settings.channels.title')}
        groups={[{ items }]}
        path={`${ROOT}/${platform.type}`}
        onNavigate={navigate}
        shrinks="early"
        className="w-52 pt-2.5"
      />
      <ChannelDetail key={platform.type} platform={platform} />
    </div>
  )
}
