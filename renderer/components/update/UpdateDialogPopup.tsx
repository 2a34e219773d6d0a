import type { ReleaseInfo } from '@shared/ipc/appUpdater'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { createPopup, FormDialog, type PopupComponentProps } from '@renderer/components/kit'
import { useAppUpdateState } from '@renderer/hooks/useAppUpdateState'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { ReleaseNotes } from './ReleaseNotes'

export { ReleaseNotes }

const logger = loggerService.withContext('UpdateDialog')

type Props = PopupComponentProps<Record<string, never>> & { releaseInfo: ReleaseInfo }

/** A new version is there: what it brings, and whether to start it now. */
function UpdateDialog({ releaseInfo, open, resolve }: Props) {
  const { t } = useTranslation()
  const { updateAppUpdateState } = useAppUpdateState()
  const [isInstalling, setIsInstalling] = useState(false)
  const { version, releaseNotes } = releaseInfo
  useEffect(() => void logger.info('Update dialog opened', { version }), [version])

  const close = (isPostponed: boolean) => {
    updateAppUpdateState(isPostponed ? { ignore: true, manualCheck: false } : { manualCheck: false })
    resolve({})
  }
  const install = async () => {
    setIsInstalling(true)
    try {
      await ipcApi.request('app.updater.quit_and_install')
      resolve({})
    } catch (error) {
      setIsInstalling(false)
      tellFailure(error, 'update.saveDataError', 'Failed to save data before update')
    }
  }

  return (
    <FormDialog
      open={open}
      data-ui="ui.update-dialog"
      className="sm:max-w-xl"
      title={t('update.title')}
      description={t('update.message', { version })}
      submitLabel={t('update.install')}
      cancelLabel={t('update.later')}
      isBusy={isInstalling}
      onSubmit={install}
      onClose={() => close(false)}
      onCancel={isInstalling ? undefined : () => close(true)}
    >
      <ReleaseNotes
        className="max-h-[50vh] overflow-y-auto border-y py-4 text-sm select-text"
        content={textOf(releaseNotes) || t('update.noReleaseNotes')}
      />
    </FormDialog>
  )
}

function textOf(notes: ReleaseInfo['releaseNotes']): string | undefined {
  if (!Array.isArray(notes)) return notes
  return notes
    .map(({ note }) => note)
    .filter(Boolean)
    .join('\n\n')
}

const UpdateDialogPopup = createPopup(UpdateDialog, { dismissResult: {} })
export default UpdateDialogPopup
