import { ASSISTANT_FILE_HOSTS } from '@shared/ipc/assistantFile'
import { FileJsonIcon } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAssistantMutations } from '@renderer/hooks/assistants'
import { formatList } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { completeAddress } from '@renderer/services/webAddress'

import {
  Alert,
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  Dropzone,
  Field,
  FieldDescription,
  FieldLabel,
  Input,
  toast,
} from '../../../kit'
import { importAssistants, InvalidAssistantFileError, parseAssistantImportContent } from './assistantImport'

const MAX_BYTES = 5 * 1024 ** 2
const CLOSE_DELAY_MS = 1200

interface ImportAssistantDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
}

/** Makes assistants of a file, from the disk or from the web. */
export function ImportAssistantDialog({ open, onOpenChange }: ImportAssistantDialogProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent data-ui="resource-catalog.import-assistant-dialog" className="flex flex-col gap-5">
        <div className="flex flex-col gap-1.5">
          <DialogTitle>{t('library.import_dialog.title')}</DialogTitle>
          <DialogDescription>{t('library.import_dialog.help')}</DialogDescription>
        </div>
        <ImportForm onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

type Status = { type: 'success' | 'error'; message: string }

/** Mounted with each opening, so that nothing is left of the last one. */
function ImportForm({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const [url, setUrl] = useState('')
  const [status, setStatus] = useState<Status>()
  const [isBusy, setIsBusy] = useState(false)
  const runImport = useRunImport()
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])

  const describe = ({ record }: InvalidAssistantFileError) => {
    if (!record) return t('library.import_dialog.error.invalid_format')
    return t(`library.import_dialog.error.${record.name ? 'no_prompt' : 'no_name'}`, { ...record })
  }
  const work = async (run: () => Promise<Status>) => {
    clearTimeout(closing.current)
    setIsBusy(true)
    setStatus(undefined)
    const result = await run().catch((error: unknown): Status => ({
      type: 'error',
      message: error instanceof InvalidAssistantFileError ? describe(error) : formatErrorMessage(error),
    }))
    setStatus(result)
    setIsBusy(false)
    return result
  }
  const importFile = async (file: File): Promise<Status> =>
    file.size > MAX_BYTES
      ? { type: 'error', message: t('library.import_dialog.error.response_too_large') }
      : runImport(await file.text(), file.name)
  const importUrl = async () => {
    const result = await work(async () => {
      const answer = await ipcApi.request('assistant_file.download', { url: completeAddress(url) })
      if ('text' in answer) return runImport(answer.text)
      const key =
        answer.failure === 'fetch_failed'
          ? 'assistants.presets.import.error.fetch_failed'
          : `library.import_dialog.error.${answer.failure}`
      return { type: 'error', message: t(key) }
    })
    if (result.type === 'success') closing.current = setTimeout(onClose, CLOSE_DELAY_MS)
  }
  return (
    <>
      <Dropzone
        disabled={isBusy}
        accept={{ 'application/json': ['.json'] }}
        className="gap-2 border-dashed p-6"
        onError={() => setStatus({ type: 'error', message: t('library.import_dialog.error.invalid_format') })}
        onDrop={([file]) => file && void work(() => importFile(file))}
      >
        <FileJsonIcon aria-hidden className="size-5 text-icon" />
        {t('library.import_dialog.choose_file')}
      </Dropzone>
      <form
        onSubmit={(event) => {
          event.preventDefault()
          if (url.trim() && !isBusy) void importUrl()
        }}
      >
        <Field>
          <FieldLabel htmlFor="assistant-import-url">{t('library.import_dialog.url')}</FieldLabel>
          <div className="flex gap-2">
            <Input
              id="assistant-import-url"
              type="text"
              inputMode="url"
              value={url}
              placeholder="https://"
              aria-describedby="assistant-import-hosts"
              onChange={(event) => setUrl(event.target.value)}
            />
            <Button type="submit" variant="outline" disabled={!url.trim()} loading={isBusy}>
              {t('assistants.presets.import.action')}
            </Button>
          </div>
          <FieldDescription id="assistant-import-hosts">
            {t('library.import_dialog.hosts', { hosts: formatList(ASSISTANT_FILE_HOSTS) })}
          </FieldDescription>
        </Field>
      </form>
      {status && <Alert type={status.type} showIcon message={status.message} />}
    </>
  )
}

/** Says how it went, also to those who have closed the dialog. */
function useRunImport(): (content: string, fileName?: string) => Promise<Status> {
  const { t } = useTranslation()
  const { importAssistant } = useAssistantMutations()
  return async (content, fileName) => {
    const drafts = parseAssistantImportContent(content)
    const failures = await importAssistants(drafts, importAssistant)
    const [first] = failures
    if (!first) {
      const message = fileName
        ? t('library.import_dialog.success', { name: fileName })
        : t('message.agents.imported', { count: drafts.length })
      toast.success(message)
      return { type: 'success', message }
    }
    const error = formatErrorMessage(first.error) || t('message.agents.import.error')
    const success = drafts.length - failures.length
    const message = success
      ? t('library.import_dialog.partial_success', {
          success,
          failed: failures.length,
          first_name: first.name,
          first_error: error,
        })
      : t('library.import_dialog.failure', { error })
    toast.error(message)
    return { type: 'error', message }
  }
}
