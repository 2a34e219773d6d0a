import { isSystemProviderId } from '@shared/data/provider'
import { getProviderLabelKey } from '@shared/data/provider/labels'
import { getFailureTextKey, kindOf } from '@shared/errors/failureKinds'
import type { i18n as I18n } from 'i18next'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { useOptionalMessageListActions } from '@renderer/components/message-list'
import { withNote } from '@renderer/i18n/formats'
import { withoutAttempts } from '@renderer/services/errors'

export interface MessageError {
  name?: string | null
  message?: string | null
  stack?: string | null
  i18nKey?: string
  providerId?: unknown
  status?: unknown
  statusCode?: unknown
  [field: string]: unknown
}

/** What a failure says, in the best words that there are for it. */
export function ErrorMessage({ error }: { error: MessageError }): ReactNode {
  const { t, i18n } = useTranslation()
  const message = withoutAttempts(error.message ?? '')
  const key = getErrorTextKey(error, i18n)
  if (key) {
    const { providerId, path } = error
    if (typeof path === 'string') return withNote(t(key), path)
    if (typeof providerId !== 'string' || !providerId) return t(key)
    // The name of the provider leads to its settings, wherever the sentence has it.
    const [before, ...after] = t(key, { provider: '\0' }).split('\0')
    return [before, ...after.flatMap((text) => [<ProviderLink key={text} providerId={providerId} />, text])]
  }
  const httpKey = getHttpTextKey(error, i18n)
  if (!httpKey) return message
  return (
    <span data-ui="chat.error-message">
      {t(httpKey)} {message}
    </span>
  )
}

/** Of the text that was written for this very failure. */
export function getErrorTextKey(error: MessageError, i18n: I18n): string | undefined {
  const known = getFailureTextKey(kindOf(error))
  if (known) return known
  // Some failures of older messages have the key for their message; a sentence is none.
  return [error.i18nKey, error.message]
    .filter((name): name is string => typeof name === 'string' && /^[\w-]+(?:\.[\w-]+)*$/.test(name))
    .map((name) => `error.${name}`)
    .find((key) => i18n.exists(key, { returnObjects: false }))
}

function getHttpTextKey({ status, statusCode }: MessageError, i18n: I18n): string | undefined {
  const code = status ?? statusCode
  const key = `error.http.${String(code)}`
  return typeof code === 'number' && i18n.exists(key) ? key : undefined
}

/** Without an id the page shows the provider that it showed last. */
export const getProviderSettingsRoute = (providerId: string): string =>
  `/settings/provider${providerId && `?id=${encodeURIComponent(providerId)}`}`

function ProviderLink({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const navigate = useOptionalMessageListActions()?.navigateErrorTarget
  const label = isSystemProviderId(providerId) ? t(getProviderLabelKey(providerId)) : providerId
  if (!navigate) return label
  return (
    <button
      type="button"
      className="text-link underline-offset-4 hover:underline"
      onClick={() => navigate(getProviderSettingsRoute(providerId))}
    >
      {label}
    </button>
  )
}
