import { CHANNEL_TYPES } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'

import { CHANNEL_TYPE_ICONS } from '@renderer/components/entity-icon'
import { SettingsMenu } from '@renderer/components/settings'
import { useRoutePath, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { ChannelDetail } from './ChannelDetail'
import { platformForms } from './platforms'

const ROOT = '/settings/channels'

/** The bots through which agents answer in chat programs, a part of the page for each platform. */
export function ChannelsSettings() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useTabNavigate()
  const shown = CHANNEL_TYPES.find((type) => path === `${ROOT}/${type}`) ?? CHANNEL_TYPES[0]
  const items = CHANNEL_TYPES.map((type) => {
    const Icon = CHANNEL_TYPE_ICONS[type]
    return {
      path: `${ROOT}/${type}`,
      label: t(platformForms[type].titleKey),
      icon: <Icon aria-hidden />,
    }
  })
  return (
    <div className="flex h-full min-w-0">
      <SettingsMenu
        label={t('settings.channels.title')}
        groups={[{ items }]}
        path={`${ROOT}/${shown}`}
        onNavigate={navigate}
        shrinks="early"
        className="w-52 pt-2.5"
      />
      <ChannelDetail key={shown} type={shown} />
    </div>
  )
}
