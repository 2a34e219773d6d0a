import type { BackupTarget } from '@shared/ipc/backup'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Input,
  popup,
  type PopupComponentProps,
} from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { getLocalizedBackupErrorMessage } from '@renderer/shell/notices/backupNotices'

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
  const [passphraseNeed, setPassphraseNeed] = useState<{ wasWrong: boolean }>()

  const run = async (restore: () => Promise<{ wasWrong: boolean } | undefined>) => {
    setIsRunning(true)
    try {
      setPassphraseNeed(await restore())
    } catch (error) {
      logger.error('restore: Error restoring backup file:', error)
      setPassphraseNeed(undefined)
      void popup.error({
        title: t(source ? 'message.restore.failed' : 'error.backup.file_format'),
        content: getLocalizedBackupErrorMessage(error),
      })
    }
    clearStage()
    setIsRunning(false)
  }
  const start = async () => {
    if (source) return ipcApi.request('backup.restore', source)
    const files = await window.api.file.select({
      properties: ['openFile'],
      filters: [{ name: t('restore.file_type'), extensions: ['zip'] }],
    })
    const path = files?.[0]?.path
    return path ? ipcApi.request('backup.restore', { path }) : undefined
  }
  const goOn = (passphrase?: string) =>
    void run(() => ipcApi.request('backup.continue_restore', passphrase ? { passphrase } : {}))

  const cancel = () => {
    if (isRunning) return
    if (passphraseNeed) {
      ipcApi
        .request('backup.cancel_restore')
        .catch((error: unknown) => logger.error('Failed to cancel the restore', error))
    }
    resolve()
  }

  return (
    <Dialog open={open} onOpenChange={(next) => !next && cancel()}>
      <DialogContent
        data-ui="settings.restore-popup"
        closeOnOverlayClick={false}
        showCloseButton={!isRunning}
      >
        <DialogHeader>
          <DialogTitle>{t(passphraseNeed ? 'restore.passphrase.title' : 'restore.title')}</DialogTitle>
          <DialogDescription>
            {t(passphraseNeed ? 'restore.passphrase.content' : 'restore.content')}
          </DialogDescription>
        </DialogHeader>
        {source && !passphraseNeed && <p className="font-mono text-xs break-all">{source.fileName}</p>}
        {isRunning && stage && <StageProgress {...stage} texts="restore.progress" />}
        {passphraseNeed ? (
          <PassphraseForm {...passphraseNeed} isRunning={isRunning} onSubmit={goOn} />
        ) : (
          <DialogFooter>
            <Button variant="outline" disabled={isRunning} onClick={cancel}>
              {t('common.cancel')}
            </Button>
            <Button loading={isRunning} onClick={() => void run(start)}>
              {t(source ? 'settings.data.s3.restore.confirm.ok' : 'restore.confirm.button')}
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  )
}

interface PassphraseFormProps {
  wasWrong: boolean
  isRunning: boolean
  /** Without a passphrase the keys are left out. */
  onSubmit: (passphrase?: string) => void
}

function PassphraseForm({ wasWrong, isRunning, onSubmit }: PassphraseFormProps) {
  const { t } = useTranslation()
  const [passphrase, setPassphrase] = useState('')
  return (
    <form
      className="contents"
      onSubmit={(event) => {
        event.preventDefault()
        if (passphrase) onSubmit(passphrase)
      }}
    >
      <div className="flex flex-col gap-1.5">
        <Input
          autoFocus
          type="password"
          autoComplete="off"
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
      <DialogFooter>
        <Button type="button" variant="outline" disabled={isRunning} onClick={() => onSubmit()}>
          {t('restore.passphrase.without')}
        </Button>
        <Button type="submit" disabled={!passphrase} loading={isRunning}>
          {t('settings.data.s3.restore.confirm.ok')}
        </Button>
      </DialogFooter>
    </form>
  )
}

export const RestorePopup = createPopup(RestoreDialog)
