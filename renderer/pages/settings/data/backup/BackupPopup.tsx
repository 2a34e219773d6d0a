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
  type PopupComponentProps,
  toast,
} from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { getLocalizedBackupErrorMessage } from '@renderer/shell/notices/backupNotices'

import { backUpToChosenFolder, backUpToTarget } from './backupCommands'
import { StageProgress, useStage } from './StageProgress'

const logger = loggerService.withContext('BackupPopup')

interface BackupDialogProps extends PopupComponentProps<void> {
  /** Files come along whatever the setting says. */
  forceFullBackup?: boolean
}

/** A backup into a folder that the user picks. */
function BackupDialog({ forceFullBackup = false, open, resolve }: BackupDialogProps) {
  const { t } = useTranslation()
  const [skipFiles] = usePreference('data.backup.general.skip_backup_file')
  const [isSubmitting, setIsSubmitting] = useState(false)
  const [stage, clearStage] = useStage('backup.progress')
  const isBusy = isSubmitting || (stage !== undefined && stage.stage !== 'completed')

  const run = async () => {
    setIsSubmitting(true)
    try {
      await backUpToChosenFolder(!forceFullBackup && skipFiles)
      resolve()
    } catch (error) {
      logger.error('Failed to back up', error)
      // Whoever has gone to do something else must find it.
      const description = getLocalizedBackupErrorMessage(error)
      toast.error({ title: t('message.backup.failed'), description, timeout: 0 })
      clearStage()
      setIsSubmitting(false)
    }
  }
  return (
    <Dialog open={open} onOpenChange={(next) => !next && resolve()}>
      <DialogContent data-ui="settings.backup-popup" closeOnOverlayClick={false}>
        <DialogHeader>
          <DialogTitle>{t('backup.title')}</DialogTitle>
          <DialogDescription className={stage && 'sr-only'}>{t('backup.content')}</DialogDescription>
        </DialogHeader>
        {stage && <StageProgress {...stage} texts="backup.progress" />}
        <DialogFooter>
          <Button variant="outline" disabled={isBusy} onClick={() => resolve()}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBusy} onClick={() => void run()}>
            {t('backup.confirm.button')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export const BackupPopup = createPopup(BackupDialog)

/** A backup to one of the places of the settings, under a name that may be changed first. */
function NamedBackupDialog({
  target,
  defaultName,
  open,
  resolve,
}: PopupComponentProps<void> & { target: BackupTarget; defaultName: string }) {
  const { t } = useTranslation()
  const [name, setName] = useState(defaultName)
  const [isRunning, setIsRunning] = useState(false)
  const texts = `settings.data.${target === 'nutstore' ? 'webdav' : target}.backup.modal`

  const run = async () => {
    setIsRunning(true)
    const isDone = await backUpToTarget(target, name)
    setIsRunning(false)
    if (isDone || target !== 'local') resolve()
  }
  return (
    // It may be closed meanwhile; the backup goes on, and its settings show how.
    <Dialog open={open} onOpenChange={(next) => !next && resolve()}>
      <DialogContent data-ui="settings.named-backup-popup" closeOnOverlayClick={false}>
        <form
          className="contents"
          onSubmit={(event) => {
            event.preventDefault()
            void run()
          }}
        >
          <DialogHeader>
            <DialogTitle>
              {target === 'nutstore' ? t('settings.data.nutstore.title') : t(`${texts}.title`)}
            </DialogTitle>
          </DialogHeader>
          <Input
            autoFocus
            value={name}
            disabled={isRunning}
            spellCheck={false}
            aria-label={t(`${texts}.filename.placeholder`)}
            placeholder={t(`${texts}.filename.placeholder`)}
            onChange={(event) => setName(event.target.value)}
          />
          <DialogFooter>
            <Button type="button" variant="outline" onClick={() => resolve()}>
              {isRunning ? t('common.close') : t('common.cancel')}
            </Button>
            <Button type="submit" loading={isRunning}>
              {t('common.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

const NamedBackupPopup = createPopup(NamedBackupDialog)

export async function showBackupModal(target: BackupTarget): Promise<void> {
  await NamedBackupPopup.show({ target, defaultName: await ipcApi.request('backup.suggest_name') })
}
