import { cutToBytes } from '@shared/data/file/fileName'
import type { BackupTarget } from '@shared/ipc/backup'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { createPopup, FormDialog, Input, type PopupComponentProps, toast } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { backUpToChosenFolder, backUpToTarget, outcomeKey } from './backupCommands'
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
      const description = formatErrorMessage(error)
      toast.error({
        key: outcomeKey('chosenFolder'),
        title: t('message.backup.failed'),
        description,
        timeout: 0,
      })
      clearStage()
      setIsSubmitting(false)
    }
  }
  return (
    <FormDialog
      open={open}
      data-ui="settings.backup-popup"
      title={t('backup.title')}
      description={t('backup.content')}
      submitLabel={t('backup.confirm.button')}
      isReady
      isBusy={isBusy}
      canLeave
      onSubmit={run}
      onClose={resolve}
    >
      {stage && <StageProgress {...stage} texts="backup.progress" />}
    </FormDialog>
  )
}

export const BackupPopup = createPopup(BackupDialog)

/** Of the 255 bytes that disks allow, the endings of an archive that is being written need some. */
const LONGEST_NAME = 240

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
    <FormDialog
      open={open}
      data-ui="settings.named-backup-popup"
      title={target === 'nutstore' ? t('settings.data.nutstore.title') : t(`${texts}.title`)}
      submitLabel={t('backup.confirm.button')}
      isBusy={isRunning}
      canLeave
      onSubmit={run}
      onClose={resolve}
    >
      <Input
        autoFocus
        value={name}
        disabled={isRunning}
        spellCheck={false}
        aria-label={t(`${texts}.filename.placeholder`)}
        placeholder={t(`${texts}.filename.placeholder`)}
        onChange={(event) => setName(cutToBytes(event.target.value, LONGEST_NAME))}
      />
    </FormDialog>
  )
}

const NamedBackupPopup = createPopup(NamedBackupDialog)

export async function showBackupModal(target: BackupTarget): Promise<void> {
  await NamedBackupPopup.show({ target, defaultName: await ipcApi.request('backup.suggest_name') })
}
