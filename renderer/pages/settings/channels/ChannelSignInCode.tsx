import type { ChannelSignIn } from '@shared/ipc/channels'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { encode } from 'uqr'

import { Button } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import type { ChannelFormProps } from './ChannelForm'

const logger = loggerService.withContext('ChannelsSettings')

type SignInType = 'feishu' | 'wechat'

/** While a platform waits for it: the code with which the person signs in, to be scanned with their phone. */
export function ChannelSignInCode({ channel, onChange }: ChannelFormProps) {
  const { t } = useTranslation()
  const type = channel.type as SignInType
  const { status, url } = useSignIn(channel.id, type) ?? {}
  if (status === 'expired' || status === 'error') {
    return (
      <SettingRow label={t('agent.channels.sign_in.title')} help={t(`agent.channels.sign_in.${status}`)}>
        {/* Whatever is stored anew connects anew. */}
        <Button size="sm" variant="outline" onClick={() => void onChange({ config: {} })}>
          {t('agent.channels.sign_in.again')}
        </Button>
      </SettingRow>
    )
  }
  if (status !== 'pending' || !url) return null
  return (
    <SettingRow label={t('agent.channels.sign_in.title')} help={t(`agent.channels.${type}.scan`)}>
      <QrCode text={url} label={t('agent.channels.sign_in.code')} />
    </SettingRow>
  )
}

function useSignIn(channelId: string, type: SignInType): ChannelSignIn | null {
  const [signIn, setSignIn] = useState<ChannelSignIn | null>(null)
  useIpcOn(`channel.${type}.qr_login`, (news) => {
    if (news.channelId === channelId) setSignIn(news)
  })
  useEffect(() => {
    ipcApi
      .request('channel.get_sign_in', channelId)
      // What was told meanwhile is newer.
      .then((known) => setSignIn((news) => news ?? known))
      .catch((error: unknown) => logger.warn('Failed to load the sign-in', { channelId, error }))
  }, [channelId])
  return signIn
}

/** Black on white, whatever the theme: many phones read nothing else. */
function QrCode({ text, label }: { text: string; label: string }) {
  const { data, size } = encode(text, { border: 2 })
  const dark = data.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : [])))
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      className="size-44 rounded-md"
    >
      <rect width={size} height={size} fill="white" />
      <path d={dark.join('')} fill="black" />
    </svg>
  )
}
