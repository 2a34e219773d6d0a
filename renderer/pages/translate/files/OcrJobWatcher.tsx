import { useEffect, useRef } from 'react'
import { z } from 'zod'

import { toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import i18n from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { useJob } from './useJob'

const logger = loggerService.withContext('TranslatePage')

const OutputSchema = z.object({
  artifact: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('text'), text: z.string() }),
    z.object({ kind: z.literal('file'), path: z.string() }),
  ]),
})

interface OcrJobWatcherProps {
  job: { jobId: string }
  onCompleted: (text: string) => void
  onSettled: (jobId: string) => void
}

/** Waits for the text of one picture. */
export function OcrJobWatcher({ job: { jobId }, onCompleted, onSettled }: OcrJobWatcherProps) {
  const { data, isTerminal, error } = useJob(jobId)
  const isHandled = useRef(false)
  const latest = useLatest({ onCompleted, onSettled })

  useEffect(() => {
    if (isHandled.current || (!error && !(isTerminal && data))) return
    isHandled.current = true
    if (error) {
      logger.error('Failed to observe OCR job.', error, { jobId })
      reportFailure(error, 'Image OCR job became unobservable')
    } else if (data?.status === 'completed') {
      const text = readText(data.output, jobId)
      if (text === undefined) reportFailure(undefined, 'Image OCR completed without a text artifact')
      else if (!text.trim()) toast.warning(i18n.t('translate.files.no_text'))
      else {
        latest.current.onCompleted(text)
        toast.success(i18n.t('translate.files.ocr_completed'))
      }
    } else reportFailure(data?.error, 'Image OCR failed')
    latest.current.onSettled(jobId)
  }, [data, isTerminal, error, jobId, latest])
  return null
}

function readText(output: unknown, jobId: string): string | undefined {
  const result = OutputSchema.safeParse(output)
  if (!result.success) {
    logger.warn('Image OCR job output failed schema validation.', { jobId, error: result.error.message })
    return undefined
  }
  const { artifact } = result.data
  if (artifact.kind === 'text') return artifact.text
  logger.warn('Image OCR job completed without a text artifact.', { jobId })
  return undefined
}

function reportFailure(failure: { message?: string } | null | undefined, fallback: string): void {
  const error = failure instanceof Error ? failure : new Error(failure?.message || fallback)
  tellFailure(error, 'translate.files.error.ocr')
}
