import type { SerializedError } from '@shared/ai/serializedError'
import type { DiagnosisResult } from '@shared/data/message/meta'
import { Suspense, use } from 'react'
import { useTranslation } from 'react-i18next'

import {
  CopyButton,
  createPopup,
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  type PopupComponentProps,
  ScrollArea,
  Skeleton,
} from '@renderer/components/kit'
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

/** Shows what a failed request said and, where a model can tell, what to do about it. */
export function showErrorDetailPopup(options: ErrorDetailOptions): Promise<void> {
  return popup.show({ error: options.error, diagnosis: diagnose(options) })
}

type Diagnosis = Promise<DiagnosisResult | undefined>

async function diagnose({
  error,
  cachedDiagnosis,
  diagnosisContext,
  onDiagnosisComplete,
}: ErrorDetailOptions): Diagnosis {
  if (cachedDiagnosis || !diagnosisContext || !error.message) return cachedDiagnosis
  const language = isAppLanguage(i18n.language) ? languageNativeNameMap[i18n.language] : 'English'
  try {
    const diagnosis = await diagnoseError(error, diagnosisContext, language)
    onDiagnosisComplete?.(diagnosis)
    return diagnosis
  } catch (failure) {
    logger.warn('The error could not be diagnosed', failure)
    return undefined
  }
}

interface ErrorDetailProps extends PopupComponentProps<void> {
  error: SerializedError
  diagnosis: Diagnosis
}

function ErrorDetail({ open, resolve, error, diagnosis }: ErrorDetailProps) {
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
            <Suspense fallback={<Skeleton className="h-16 w-full" />}>
              <DiagnosisView diagnosis={diagnosis} />
            </Suspense>
            {error.cause ? <ErrorCauseView error={error} /> : <BuiltinError error={error} />}
          </div>
        </ScrollArea>
      </DialogContent>
    </Dialog>
  )
}

function DiagnosisView({ diagnosis }: { diagnosis: Diagnosis }) {
  const result = use(diagnosis)
  if (!result) return null
  const { summary, explanation, steps } = result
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
