import type { SerializedError } from '@shared/ai/serializedError'
import type { DiagnosisResult } from '@shared/data/message/meta'
import type { UniqueModelId } from '@shared/data/model'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  CopyButton,
  createPopup,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  type PopupComponentProps,
  ScrollArea,
} from '@renderer/components/kit'
import { useDefaultModel } from '@renderer/hooks/models'
import { getProviderDisplayName, useProviderById } from '@renderer/hooks/providers'
import i18n, { isAppLanguage, languageNativeNameMap } from '@renderer/i18n'
import { formatAiSdkError } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

import { diagnoseError } from './diagnosis'
import { BuiltinError, ErrorCauseView } from './ErrorDetails'

const logger = loggerService.withContext('ErrorDetailPopup')

interface ErrorDetailOptions {
  error: SerializedError
  /** The message part that shows the error. */
  blockId?: string
  cachedDiagnosis?: DiagnosisResult
  /** What helps to explain the error, such as provider and model; without it nobody is asked. */
  diagnosisContext?: Readonly<Record<string, unknown>>
  onDiagnosisComplete?: (diagnosis: DiagnosisResult) => void
}

/** Shows what a failed request said and, when the user asks for it, what a model advises. */
export function showErrorDetailPopup(options: ErrorDetailOptions): Promise<void> {
  return popup.show(options)
}

function ErrorDetail({ open, resolve, ...options }: ErrorDetailOptions & PopupComponentProps<void>) {
  const { error } = options
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={(next) => !next && resolve()}>
      <DialogContent data-ui="ui.error-detail-popup" size="xl" aria-describedby={undefined}>
        <DialogHeader className="flex-row items-center gap-2">
          <DialogTitle>{t('common.error')}</DialogTitle>
          <CopyButton textToCopy={formatAiSdkError(error)} tooltip={t('common.copy')} />
        </DialogHeader>
        <ScrollArea className="max-h-[60vh]">
          <div className="flex flex-col gap-4 text-sm">
            <Advice {...options} />
            {error.cause ? <ErrorCauseView error={error} /> : <BuiltinError error={error} />}
          </div>
        </ScrollArea>
      </DialogContent>
    </Dialog>
  )
}

/** Only a press of its own sends the error to anybody. */
function Advice({ error, cachedDiagnosis, diagnosisContext, onDiagnosisComplete }: ErrorDetailOptions) {
  const { t } = useTranslation()
  const [diagnosis, setDiagnosis] = useState(cachedDiagnosis)
  const [state, setState] = useState<'idle' | 'asking' | 'failed'>('idle')
  const adviser = useAdviser(diagnosisContext)

  const ask = async (uniqueModelId: UniqueModelId, context: Readonly<Record<string, unknown>>) => {
    setState('asking')
    const language = isAppLanguage(i18n.language) ? languageNativeNameMap[i18n.language] : 'English'
    try {
      const found = await diagnoseError({ uniqueModelId, error, context, language })
      setDiagnosis(found)
      onDiagnosisComplete?.(found)
    } catch (failure) {
      logger.warn('The error could not be diagnosed', failure)
      setState('failed')
    }
  }

  if (diagnosis) return <DiagnosisView diagnosis={diagnosis} />
  if (!adviser || !diagnosisContext || !error.message) return null
  return (
    <div className="flex items-center gap-3">
      <Button
        size="sm"
        variant="outline"
        loading={state === 'asking'}
        onClick={() => void ask(adviser.id, diagnosisContext)}
      >
        {t('error.advice.ask', { model: adviser.name })}
      </Button>
      <span className="text-xs text-muted-foreground" role="status">
        {t(state === 'failed' ? 'error.advice.failed' : 'error.advice.notice', {
          model: adviser.name,
          provider: adviser.provider,
        })}
      </span>
    </div>
  )
}

/** A model that the user works with: another than the one that failed, where there is one. */
function useAdviser({ provider: failed, model: failedModel }: Readonly<Record<string, unknown>> = {}) {
  const { quickModel, defaultModel } = useDefaultModel()
  const others = [quickModel, defaultModel].filter(
    (model) => model?.providerId !== failed || model?.apiModelId !== failedModel,
  )
  const model = others.find(Boolean) ?? defaultModel
  const { provider } = useProviderById(model?.providerId)
  return model && provider && { id: model.id, name: model.name, provider: getProviderDisplayName(provider) }
}

function DiagnosisView({ diagnosis }: { diagnosis: DiagnosisResult }) {
  const { summary, explanation, steps } = diagnosis
  return (
    <section className="flex flex-col gap-2 rounded-lg border bg-muted p-3 select-text">
      <p className="font-medium">{summary}</p>
      {explanation !== summary && <p>{explanation}</p>}
      <ol className="list-decimal pl-5">
        {steps.map(({ text }) => (
          <li key={text}>{text}</li>
        ))}
      </ol>
    </section>
  )
}

const popup = createPopup(ErrorDetail)
