import type { BackupTarget } from '@shared/ipc/backup'
import { type ComponentProps, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  createPopup,
  FormDialog,
  Label,
  popup,
  type PopupComponentProps,
  RadioGroup,
  RadioGroupItem,
} from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { PassphraseInput } from './PassphraseInput'
import { StageProgress, useStage } from './StageProgress'

const logger = loggerService.withContext('RestorePopup')

interface RestoreDialogProps extends PopupComponentProps<void> {
  /** Absent: the user picks a file. */
  source?: { target: BackupTarget; fileName: string }
}

/**
 * Asks, restores and shows how far it is. The program starts anew by itself when all is ready; before that only the
 * passphrase of the keys may be missing.
 */
function RestoreDialog({ source, open, resolve }: RestoreDialogProps) {
  const { t } = useTranslation()
  const [stage, clearStage] = useStage('backup.restore_progress')
  const [isRunning, setIsRunning] = useState(false)
  const [maker, setMaker] = useState('')
  const [passphraseNeed, setPassphraseNeed] = useState<{ wasWrong: boolean }>()
  const [passphrase, setPassphrase] = useState('')

  const run = async (restore: () => Promise<{ wasWrong: boolean } | undefined>) => {
    setIsRunning(true)
    try {
      setPassphraseNeed(await restore())
    } catch (error) {
      logger.error('restore: Error restoring backup file:', error)
      setPassphraseNeed(undefined)
      void popup.error({
        title: t(source ? 'message.restore.failed' : 'error.backup.file_format'),
        content: formatErrorMessage(error),
      })
    }
    clearStage()
    setIsRunning(false)
  }
  const start = async () => {
    const isOwn = maker === 'own'
    if (source) return ipcApi.request('backup.restore', { ...source, isOwn })
    const files = await window.api.file.select({
      properties: ['openFile'],
      filters: [{ name: t('restore.file_type'), extensions: ['zip'] }],
    })
    const path = files?.[0]?.path
    return path ? ipcApi.request('backup.restore', { path, isOwn }) : undefined
  }
  const goOn = (passphrase?: string) =>
    void run(() => ipcApi.request('backup.continue_restore', passphrase ? { passphrase } : {}))

  const cancel = () => {
    ipcApi
      .request('backup.cancel_restore')
      .catch((error: unknown) => logger.error('Failed to cancel the restore', error))
    resolve()
  }

  const progress = isRunning && stage && <StageProgress {...stage} texts="restore.progress" />
  if (passphraseNeed) {
    const { wasWrong } = passphraseNeed
    return (
      <FormDialog
        open={open}
        data-ui="settings.restore-popup"
        title={t('restore.passphrase.title')}
        description={t('restore.passphrase.content')}
        submitLabel={t('settings.data.s3.restore.confirm.ok')}
        cancelLabel={t('restore.passphrase.without')}
        canSubmit={passphrase !== ''}
        isBusy={isRunning}
        onSubmit={() => goOn(passphrase)}
        onClose={cancel}
        // Without it the keys are left out.
        onCancel={isRunning ? undefined : () => goOn()}
      >
        <div className="flex flex-col gap-1.5">
          <PassphraseInput
            autoFocus
            aria-label={t('settings.data.backup.passphrase.placeholder')}
            aria-invalid={wasWrong}
            value={passphrase}
            onChange={(event) => setPassphrase(event.target.value)}
          />
          {wasWrong && (
            <p role="alert" className="text-xs text-destructive">
              {t('restore.passphrase.wrong')}
            </p>
          )}
        </div>
        {progress}
      </FormDialog>
    )
  }
  return (
    <FormDialog
      open={open}
      data-ui="settings.restore-popup"
      title={t('restore.title')}
      description={t('restore.content')}
      submitLabel={t(source ? 'settings.data.s3.restore.confirm.ok' : 'restore.confirm.button')}
      canSubmit={maker !== ''}
      isBusy={isRunning}
      onSubmit={() => run(start)}
      onClose={resolve}
    >
      {source && <p className="font-mono text-xs break-all">{source.fileName}</p>}
      <MakerQuestion value={maker} onValueChange={setMaker} disabled={isRunning} />
      {progress}
    </FormDialog>
  )
}

/** Anybody can have made a file that is found or sent, and its tasks and servers would work for them. */
function MakerQuestion(
  choice: Pick<ComponentProps<typeof RadioGroup>, 'value' | 'onValueChange' | 'disabled'>,
) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <div className="flex flex-col gap-2 text-sm">
      <p id={id} className="font-medium">
        {t('restore.maker.question')}
      </p>
      <RadioGroup {...choice} aria-labelledby={id}>
        {MAKERS.map((maker) => (
          <Label key={maker} className="font-normal">
            <RadioGroupItem value={maker} />
            {t(`restore.maker.${maker}`)}
          </Label>
        ))}
      </RadioGroup>
    </div>
  )
}

const MAKERS = ['own', 'other'] as const

export const RestorePopup = createPopup(RestoreDialog)
