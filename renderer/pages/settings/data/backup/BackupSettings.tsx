import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'
import { SettingGroup, SettingRow, SettingSwitch } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { BackupPopup } from './BackupPopup'
import { LanTransferPopup } from './LanTransferPopup'
import { PassphraseInput } from './PassphraseInput'
import { RestorePopup } from './RestorePopup'

/** Backups by hand, and what holds for all of them. */
export function BackupSettings() {
  const { t } = useTranslation()
  return (
    <SettingGroup title={t('settings.data.backup.title')}>
      <SettingRow label={t('backup.title')} help={t('settings.data.backup.create_help')}>
        <Button variant="outline" size="sm" onClick={() => void BackupPopup.show()}>
          {t('backup.confirm.button')}
        </Button>
      </SettingRow>
      <SettingSwitch
        preference="data.backup.general.skip_backup_file"
        label={t('settings.data.backup.skip_files')}
        help={t('settings.data.backup.skip_files_help')}
      />
      <SettingRow label={t('settings.data.lan.title')} help={t('settings.data.lan.help')}>
        <Button variant="outline" size="sm" onClick={() => void LanTransferPopup.show()}>
          {t('settings.data.lan.open')}
        </Button>
      </SettingRow>
      <SettingRow label={t('restore.title')}>
        <Button variant="outline" size="sm" onClick={() => void RestorePopup.show()}>
          {t('restore.confirm.button')}
        </Button>
      </SettingRow>
      <Passphrase />
    </SettingGroup>
  )
}

function Passphrase() {
  const { t } = useTranslation()
  const { data: isSet, error, mutate } = useIpcQuery('backup.has_passphrase')
  const [draft, setDraft] = useState('')

  const store = async (passphrase: string | null) => {
    try {
      await ipcApi.request('backup.set_passphrase', { passphrase })
      await mutate(passphrase !== null, { revalidate: false })
      setDraft('')
    } catch (error) {
      tellFailure(error, 'settings.save_failed', 'Failed to store the passphrase')
    }
  }
  return (
    <SettingRow
      label={t('settings.data.backup.passphrase.title')}
      help={
        // Unseen, it holds the place until it is known which of them is true.
        <span className={cn(isSet === undefined && 'invisible')}>
          {t(`settings.data.backup.passphrase.${isSet ? 'is_set' : 'is_unset'}`)}
        </span>
      }
      error={error && formatErrorMessage(error)}
    >
      {(field) =>
        isSet ? (
          <Button variant="outline" size="sm" onClick={() => void store(null)}>
            {t('settings.data.backup.passphrase.remove')}
          </Button>
        ) : (
          <form
            className="flex max-w-full gap-2"
            onSubmit={(event) => {
              event.preventDefault()
              if (draft) void store(draft)
            }}
          >
            <PassphraseInput
              {...field}
              autoComplete="new-password"
              size="sm"
              value={draft}
              className="w-52"
              onChange={(event) => setDraft(event.target.value)}
            />
            <Button type="submit" variant="outline" size="sm" disabled={!draft}>
              {t('settings.data.backup.passphrase.set')}
            </Button>
          </form>
        )
      }
    </SettingRow>
  )
}
