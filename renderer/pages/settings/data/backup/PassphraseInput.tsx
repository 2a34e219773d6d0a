import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { SecretInput } from '@renderer/components/kit'

type Props = Omit<ComponentProps<typeof SecretInput>, 'showLabel'>

/** It is typed once only: who can look at it locks out nobody by a slip. */
export function PassphraseInput(props: Props) {
  const { t } = useTranslation()
  return <SecretInput {...props} showLabel={t('settings.data.backup.passphrase.show')} />
}
