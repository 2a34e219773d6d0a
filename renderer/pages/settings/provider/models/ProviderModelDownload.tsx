import { DownloadIcon } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Field,
  FieldError,
  FieldLabel,
  FormDialog,
  Input,
  OptionSelect,
  toast,
} from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderModelDownload')

const HUGGINGFACE_SOURCE_VALUE = 'huggingface'
const SOURCES = {
  [HUGGINGFACE_SOURCE_VALUE]: 'Hugging Face',
  'https://hf-mirror.com': 'HF-Mirror',
  'https://www.modelscope.cn/models': 'ModelScope',
}
const TASKS = ['text_generation', 'embeddings', 'rerank', 'image_generation'] as const
const MODEL_ID = /^OpenVINO\/.+/

/** Models of the server on this computer are downloaded, not named. */
export function ProviderModelDownload({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <Button
        variant="outline"
        size="icon-sm"
        className="size-8"
        aria-label={t('button.download')}
        title={t('button.download')}
        disabled={disabled}
        onClick={() => setIsOpen(true)}
      >
        <DownloadIcon aria-hidden />
      </Button>
      {isOpen && <DownloadOvmsModelDialog onClose={() => setIsOpen(false)} />}
    </>
  )
}

function DownloadOvmsModelDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const id = useId()
  const [form, setForm] = useState({
    modelId: '',
    modelName: '',
    modelSource: HUGGINGFACE_SOURCE_VALUE,
    task: TASKS[0] as string,
  })
  const [error, setError] = useState<string>()
  const [isLoading, setIsLoading] = useState(false)
  const isCancelled = useRef(false)
  const set = (part: Partial<typeof form>) => setForm((now) => ({ ...now, ...part }))

  const check = (): string | undefined => {
    if (!form.modelId.trim()) return t('ovms.download.model_id.required')
    if (!MODEL_ID.test(form.modelId.trim())) return t('ovms.download.model_id.model_id_pattern')
    return form.modelName.trim() ? undefined : t('ovms.download.model_name.required')
  }
  const submit = async () => {
    const fault = check()
    setError(fault)
    if (fault) return
    setIsLoading(true)
    isCancelled.current = false
    const request = {
      ...form,
      modelId: form.modelId.trim(),
      modelName: form.modelName.trim(),
      modelSource: form.modelSource === HUGGINGFACE_SOURCE_VALUE ? '' : form.modelSource,
    }
    logger.info('Downloading a model for the local server', request)
    try {
      const { success, message } = await ipcApi.request('ovms.add_model', request)
      if (!success) throw new Error(message)
      toast.success(t('ovms.download.success_desc', request))
      onClose()
    } catch (failure) {
      logger.error('The model could not be downloaded', failure)
      if (!isCancelled.current) setError(formatErrorMessage(failure))
    } finally {
      setIsLoading(false)
    }
  }
  const cancel = async () => {
    if (!isLoading) return onClose()
    isCancelled.current = true
    logger.info('Stopping download...')
    try {
      await ipcApi.request('ovms.cancel_add_model')
      setIsLoading(false)
    } catch (failure) {
      logger.error('Failed to stop download:', failure)
    }
  }
  const choice = (key: 'modelSource' | 'task', label: string, options: Readonly<Record<string, string>>) => (
    <Field>
      <FieldLabel htmlFor={`${id}-${key}`}>{label}</FieldLabel>
      <OptionSelect
        id={`${id}-${key}`}
        className="w-full"
        value={form[key]}
        disabled={isLoading}
        options={Object.entries(options).map(([value, name]) => ({ value, label: name }))}
        onValueChange={(value) => set({ [key]: value })}
      />
    </Field>
  )
  const words = (key: 'modelId' | 'modelName', label: string, placeholder?: string) => (
    <Field>
      <FieldLabel htmlFor={`${id}-${key}`}>{label}</FieldLabel>
      <Input
        id={`${id}-${key}`}
        spellCheck={false}
        placeholder={placeholder}
        disabled={isLoading}
        value={form[key]}
        onChange={({ target }) => set({ [key]: target.value })}
      />
    </Field>
  )
  return (
    <FormDialog
      size="sm"
      title={t('ovms.download.title')}
      submitLabel={t('button.download')}
      isBusy={isLoading}
      onSubmit={submit}
      onClose={onClose}
      onCancel={cancel}
    >
      {words('modelId', t('ovms.download.model_id.label'), 'OpenVINO/Qwen3-8B-int4-ov')}
      {words('modelName', t('ovms.download.model_name.label'))}
      {choice('modelSource', t('ovms.download.source'), SOURCES)}
      {choice(
        'task',
        t('ovms.download.task'),
        Object.fromEntries(TASKS.map((task) => [task, t(`ovms.download.tasks.${task}`)])),
      )}
      {error && (
        <FieldError>
          {/* The server's side parts its sentences with paragraph marks. */}
          {error.split(/<\/?p>/).map((sentence) => sentence && <p key={sentence}>{sentence}</p>)}
        </FieldError>
      )}
      {isLoading && (
        <div
          role="progressbar"
          aria-label={t('ovms.download.title')}
          className="h-1 animate-pulse rounded-full bg-primary"
        />
      )}
    </FormDialog>
  )
}
