import type { SignInChannelType } from '@shared/data/channel'
import { useTranslation } from 'react-i18next'
import { encode } from 'uqr'

import { Button } from '@renderer/components/kit'
import { SettingInput, SettingRow } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { ipcApi } from '@renderer/services/ipcApi'
import { telling } from '@renderer/services/tellFailure'

import type { ChannelFormProps } from './ChannelForm'
import { platformForms } from './platforms'

interface ChannelSignInCodeProps extends Pick<ChannelFormProps, 'onChange'> {
  channelId: string
  type: SignInChannelType
}

/** While a platform waits for it: the code with which the person signs in, to be scanned with their phone. */
export function ChannelSignInCode({ channelId, type, onChange }: ChannelSignInCodeProps) {
  const { t } = useTranslation()
  const { data: signIn } = useIpcQuery('channel.get_sign_in', channelId, {
    follow: `channel.${type}.qr_login`,
    take: (known, news) => (news.channelId === channelId ? news : known),
  })
  const { status, url, isWrong } = signIn ?? {}
  if (status === 'number') {
    return (
      <SettingInput
        label={t('agent.channels.sign_in.number')}
        help={t(`agent.channels.sign_in.${isWrong ? 'number_wrong' : 'number_help'}`)}
        value=""
        input={{ inputMode: 'numeric', autoComplete: 'one-time-code', className: 'w-32' }}
        onStore={telling((number) => ipcApi.request('channel.answer_sign_in', { channelId, number }))}
      />
    )
  }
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
    <SettingRow label={t('agent.channels.sign_in.title')} help={t(platformForms[type].scanKey)}>
      <QrCode text={url} label={t('agent.channels.sign_in.code')} />
    </SettingRow>
  )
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
