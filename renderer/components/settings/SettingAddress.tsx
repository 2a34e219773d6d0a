import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { completeAddress, toWebAddress } from '@renderer/services/webAddress'

import { SettingText } from './SettingText'

type SettingAddressProps = Omit<ComponentProps<typeof SettingText>, 'complete' | 'check'>

/** The row of a setting that is an address of the web. Without one it is empty. */
export function SettingAddress(props: SettingAddressProps) {
  const { t } = useTranslation()
  const check = (text: string) =>
    text && !toWebAddress(text) ? t('settings.tool.websearch.host_invalid') : undefined
  return <SettingText {...props} complete={completeAddress} check={check} />
}
