import { IpcChannel } from '@shared/ipc/IpcChannel'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert, createPopup, FormDialog, type PopupComponentProps } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'

import { type ConversationImportResult, importService } from './importConversations'

type ImportSource = 'chatgpt' | 'claude'

/** Says how to get the file, takes it, and tells what has come of it. */
function ImportDialog({ source, open, resolve }: { source: ImportSource } & PopupComponentProps<void>) {
  const { t } = useTranslation()
  const [progress, setProgress] = useState<number>()
  const [result, setResult] = useState<ConversationImportResult>()
  const isRunning = progress !== undefined

  const run = async () => {
    const { ipc } = window.runtime
    setResult(undefined)
    try {
      const file = await window.api.file.open({
        title: t(`import.${source}.selecting`),
        filters: [{ name: 'JSON', extensions: ['json'] }],
      })
      if (!file) return
      setProgress(0)
      const text = new TextDecoder().decode(file.content)
      // The person couldn't tell what is missing when only a part has come in.
      const hold = await ipc.invoke(IpcChannel.Application_PreventQuit, 'Conversations are being imported')
      setResult(await importService.importConversations(text, source, setProgress))
      await ipc.invoke(IpcChannel.Application_AllowQuit, hold)
    } catch (error) {
      setResult({ success: false, topicsCount: 0, messagesCount: 0, error: formatErrorMessage(error) })
    } finally {
      setProgress(undefined)
    }
  }

  return (
    <FormDialog
      open={open}
      data-ui="settings.import-popup"
      title={t(`import.${source}.title`)}
      description={t(`import.${source}.description`)}
      submitLabel={
        result?.success
          ? t('common.close')
          : isRunning
            ? `${t('settings.data.import_settings.button')} ${formatPercent(progress / 100)}`
            : t(`import.${source}.button`)
      }
      cancelLabel={result?.success ? null : undefined}
      isReady
      isBusy={isRunning}
      onSubmit={result?.success ? resolve : run}
      onClose={resolve}
    >
      {result?.success ? (
        <Alert
          type="success"
          showIcon
          message={t(`import.${source}.success`, {
            topics: result.topicsCount,
            messages: result.messagesCount,
          })}
        />
      ) : (
        <div className="flex flex-col gap-2 text-sm">
          <h3 className="font-medium">{t(`import.${source}.help.title`)}</h3>
          <ol className="flex list-decimal flex-col gap-1 pl-5 text-muted-foreground">
            <li>{t(`import.${source}.help.step1`)}</li>
            <li>{t(`import.${source}.help.step2`)}</li>
            <li>{t(`import.${source}.help.step3`)}</li>
          </ol>
        </div>
      )}
      {result?.error && (
        <Alert
          type="error"
          showIcon
          message={t(`import.${source}.error.unknown`)}
          description={result.error}
        />
      )}
    </FormDialog>
  )
}

export const ImportPopup = createPopup(ImportDialog)
