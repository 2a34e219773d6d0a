import type { DiagnosisResult } from '@shared/data/message'
import { useTranslation } from 'react-i18next'

import { Alert, Button } from '@renderer/components/kit'
import { type MessageListActions, useOptionalMessageListActions } from '@renderer/components/message-list'
import { classifyError, type ErrorCategory, withoutAttempts } from '@renderer/services/errors'

import type { ShownMessage } from '../parts/types'
import { ErrorMessage, getErrorTextKey, getProviderSettingsRoute, type MessageError } from './ErrorMessage'
import { type Remedy, RemedyButton } from './RemedyButton'

interface ErrorBlockProps {
  partId: string
  error: MessageError
  message: ShownMessage
  cachedDiagnosis?: DiagnosisResult
}

/** Why an answer ended, and what to do about it. */
export function ErrorBlock({ partId, error, message, cachedDiagnosis }: ErrorBlockProps) {
  const { t, i18n } = useTranslation()
  const { category, textKey, remedies, settingsRoute } = getHelp(error, message)
  const hasOwnText = getErrorTextKey(error, i18n) !== undefined
  const isExplained = category !== 'unknown' && !hasOwnText
  return (
    <Alert
      type="error"
      showIcon
      role="group"
      aria-label={t('common.error')}
      data-ui="chat.error-block"
      message={isExplained || (!error.message && !hasOwnText) ? t(textKey) : <ErrorMessage error={error} />}
      description={
        // What our own program calls a broken connection says nothing to anybody.
        isExplained &&
        category !== 'interrupted' && (
          <span className="line-clamp-3 select-text">{withoutAttempts(error.message ?? '')}</span>
        )
      }
    >
      <div className="mt-2 flex flex-wrap gap-2">
        {remedies.map((remedy) => (
          <RemedyButton key={remedy} remedy={remedy} message={message} settingsRoute={settingsRoute} />
        ))}
        <DetailsButton
          detail={{
            error,
            partId,
            cachedDiagnosis,
            diagnosisContext: { provider: message.model?.provider, model: message.model?.id },
          }}
        />
      </div>
    </Alert>
  )
}

// ---- what helps -----------------------------------------------------------------------------------------

/** The most promising first. */
const REMEDIES: Record<ErrorCategory, Remedy[]> = {
  disk_full: [],
  auth: ['settings', 'retry'],
  quota: ['another-model', 'settings'],
  rate_limit: ['retry', 'another-model'],
  refused: ['another-model'],
  picture: ['another-model'],
  model_not_found: ['another-model', 'settings'],
  context_too_long: ['another-model'],
  mcp: ['settings', 'retry'],
  interrupted: ['retry'],
  network: ['retry'],
  server: ['retry', 'another-model'],
  unknown: ['retry', 'another-model'],
}

function getHelp(error: MessageError, { model }: ShownMessage) {
  const { i18nKey, providerId, status, statusCode = status } = error
  const { category, i18nKey: textKey } = classifyError({ ...error, statusCode })
  if (i18nKey?.startsWith('web_search')) {
    return { category, textKey, remedies: REMEDIES.mcp, settingsRoute: '/settings/websearch' }
  }
  const provider = typeof providerId === 'string' && providerId ? providerId : (model?.provider ?? '')
  const settingsRoute = category === 'mcp' ? '/settings/mcp/servers' : getProviderSettingsRoute(provider)
  return { category, textKey, remedies: REMEDIES[category], settingsRoute }
}

type ErrorDetail = Parameters<NonNullable<MessageListActions['openErrorDetail']>>[0]

function DetailsButton({ detail }: { detail: ErrorDetail }) {
  const { t } = useTranslation()
  const openErrorDetail = useOptionalMessageListActions()?.openErrorDetail
  return (
    openErrorDetail && (
      <Button size="xs" variant="ghost" onClick={() => openErrorDetail(detail)}>
        {t('settings.dependencies.viewErrorDetails')}
      </Button>
    )
  )
}
