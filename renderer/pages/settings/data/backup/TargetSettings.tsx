import type { BackupTarget } from '@shared/ipc/backup'
import { RefreshCwIcon, TriangleAlertIcon } from 'lucide-react'
import { Suspense, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, NormalTooltip, SegmentedControl } from '@renderer/components/kit'
import {
  SettingAddress,
  SettingChoice,
  SettingGroup,
  SettingRow,
  SettingSelect,
  SettingSwitch,
  SettingText,
  useSetting,
} from '@renderer/components/settings'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { formatMoment, labelled } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { BackupManagerPopup } from './BackupManagerPopup'
import { showBackupModal } from './BackupPopup'
import { LocalFolder } from './LocalFolder'
import { NutstoreAccount } from './NutstoreAccount'
import { NutstorePathPopup } from './NutstorePathPopup'

const logger = loggerService.withContext('BackupTargets')

/** In the order in which people need them. */
const TARGETS: BackupTarget[] = ['local', 'webdav', 's3', 'nutstore']

/** The places to which backups go by themselves, and by hand. */
export function TargetSettings() {
  const { t } = useTranslation()
  const [target, setTarget] = useState<BackupTarget>('local')
  return (
    <SettingGroup title={t('settings.data.backup.targets')}>
      <SettingRow className="justify-start">
        <SegmentedControl
          size="sm"
          aria-label={t('settings.data.backup.targets')}
          value={target}
          options={TARGETS.map((value) => ({ value, label: t(`settings.data.backup.target.${value}`) }))}
          onValueChange={setTarget}
        />
      </SettingRow>
      {/* Passwords are read only now. */}
      <Suspense key={target}>
        {target === 'local' && <LocalSection />}
        {target === 'webdav' && <WebdavSection />}
        {target === 's3' && <S3Section />}
        {target === 'nutstore' && <NutstoreSection />}
      </Suspense>
    </SettingGroup>
  )
}

function LocalSection() {
  const [folder] = useSetting('data.backup.local.dir')
  return (
    <>
      <LocalFolder />
      {folder && <Schedule target="local" isReady />}
    </>
  )
}

const plain = { spellCheck: false, autoComplete: 'off' }

function WebdavSection() {
  const { t } = useTranslation()
  const [host] = useSetting('data.backup.webdav.host')
  return (
    <>
      <SettingAddress
        preference="data.backup.webdav.host"
        label={t('settings.data.webdav.host')}
        input={{ ...plain, placeholder: 'https://example.com/dav' }}
      />
      <SettingText
        preference="data.backup.webdav.user"
        label={t('settings.data.webdav.user')}
        input={plain}
      />
      <SettingText
        preference="data.backup.webdav.pass"
        label={t('settings.data.webdav.pass')}
        input={{ ...plain, type: 'password' }}
      />
      <SettingText
        preference="data.backup.webdav.path"
        label={t('settings.data.webdav.path')}
        input={plain}
      />
      <Schedule target="webdav" isReady={host !== ''} />
    </>
  )
}

function S3Section() {
  const { t } = useTranslation()
  const [needed] = useMultiplePreferences({
    endpoint: 'data.backup.s3.endpoint',
    bucket: 'data.backup.s3.bucket',
    id: 'data.backup.s3.access_key_id',
    secret: 'data.backup.s3.secret_access_key',
  })
  return (
    <>
      <SettingAddress
        preference="data.backup.s3.endpoint"
        label={t('settings.data.s3.endpoint')}
        input={{ ...plain, placeholder: 'https://s3.example.com' }}
      />
      <SettingText
        preference="data.backup.s3.region"
        label={t('settings.data.s3.region')}
        input={{ ...plain, placeholder: 'us-east-1' }}
      />
      <SettingText preference="data.backup.s3.bucket" label={t('settings.data.s3.bucket')} input={plain} />
      <SettingText
        preference="data.backup.s3.access_key_id"
        label={t('settings.data.s3.access_key_id')}
        input={plain}
      />
      <SettingText
        preference="data.backup.s3.secret_access_key"
        label={t('settings.data.s3.secret_access_key')}
        input={{ ...plain, type: 'password' }}
      />
      <SettingText preference="data.backup.s3.root" label={t('settings.data.s3.root')} input={plain} />
      <Schedule target="s3" isReady={Object.values(needed).every(Boolean)} />
    </>
  )
}

function NutstoreSection() {
  const { t } = useTranslation()
  const [token] = useSetting('data.backup.nutstore.token')
  const [folder, setFolder] = useSetting('data.backup.nutstore.path')
  const choosePath = async () => {
    const chosen = await NutstorePathPopup.show()
    if (chosen) await setFolder(chosen)
  }
  return (
    <>
      <NutstoreAccount />
      {token && (
        <>
          <SettingRow
            label={t('settings.data.nutstore.path')}
            help={<span className="font-mono break-all select-text">{folder}</span>}
          >
            <Button variant="outline" size="sm" onClick={() => void choosePath()}>
              {t('settings.data.local.directory.select')}
            </Button>
          </SettingRow>
          <Schedule target="nutstore" isReady />
        </>
      )}
    </>
  )
}

const HOUR = 60
const INTERVALS = [15, 30, HOUR, 2 * HOUR, 6 * HOUR, 12 * HOUR, 24 * HOUR]
const KEPT = [0, 1, 2, 3, 5, 10, 20, 50]

/** When backups are made, how many stay, and how the last one went. */
function Schedule({ target, isReady }: { target: BackupTarget; isReady: boolean }) {
  const { t } = useTranslation()
  const [{ isOn, interval }, store] = useMultiplePreferences({
    isOn: `data.backup.${target}.auto_sync`,
    interval: `data.backup.${target}.sync_interval`,
  })
  const minutes = isOn ? interval : 0
  const choose = (text: string) => {
    const next = Number(text)
    store(next > 0 ? { isOn: true, interval: next } : { isOn: false }).catch((error: unknown) =>
      logger.error('Failed to store the interval', error),
    )
  }
  const options = [...new Set([0, ...INTERVALS, minutes])].toSorted((a, b) => a - b)
  const intervalLabel = (value: number) => {
    if (value === 0) return t('settings.data.backup.interval_off')
    return value % HOUR === 0
      ? t('settings.data.backup.interval_hours', { count: value / HOUR })
      : t('settings.data.backup.interval_minutes', { count: value })
  }
  return (
    <>
      <SettingChoice
        label={t('settings.data.backup.auto_sync')}
        value={String(minutes)}
        disabled={!isReady}
        options={options.map((value) => ({ value: String(value), label: intervalLabel(value) }))}
        onChange={choose}
      />
      <SettingSelect
        preference={`data.backup.${target}.max_backups`}
        label={t('settings.data.backup.max_backups')}
        options={KEPT.map((value) => ({
          value,
          label: value === 0 ? t('settings.data.backup.max_backups_unlimited') : String(value),
        }))}
      />
      <SettingSwitch
        preference={`data.backup.${target}.skip_backup_file`}
        label={t('settings.data.backup.skip_files')}
        help={t('settings.data.backup.skip_files_help')}
      />
      <SettingRow>
        {isReady && <SyncStatus target={target} />}
        <span className="flex flex-wrap gap-2">
          <Button
            variant="outline"
            size="sm"
            disabled={!isReady}
            onClick={() => void BackupManagerPopup.show({ target })}
          >
            {t('settings.data.backup.manage')}
          </Button>
          <Button
            variant="outline"
            size="sm"
            disabled={!isReady}
            onClick={() =>
              showBackupModal(target).catch((error: unknown) =>
                logger.error('Failed to name the backup', error),
              )
            }
          >
            {t('settings.data.backup.backup_now')}
          </Button>
        </span>
      </SettingRow>
    </>
  )
}

function SyncStatus({ target }: { target: BackupTarget }) {
  const { t } = useTranslation()
  const state = useSharedCacheValue(`backup.state.${target}`)
  const { isRunning = false, lastTime, failure: message, failureCode: code } = state ?? {}
  useEffect(() => {
    ipcApi
      .request('backup.find_last', { target })
      .catch((error: unknown) => logger.warn('Failed to look for the last backup', error))
  }, [target])
  const reason =
    message === 'cleanup_failed'
      ? t('message.backup.cleanup_failed')
      : message && formatErrorMessage({ message, code })
  const problem = reason && labelled(t('settings.data.webdav.syncError'), reason)
  return (
    <span
      data-ui="settings.render-sync-status"
      className="mr-auto flex items-center gap-1.5 text-xs text-muted-foreground"
    >
      {isRunning && <RefreshCwIcon size={14} className="animate-spin" aria-label={t('common.loading')} />}
      {!isRunning && problem && (
        <NormalTooltip content={problem}>
          <TriangleAlertIcon size={14} tabIndex={0} className="text-destructive" aria-label={problem} />
        </NormalTooltip>
      )}
      {lastTime === null && !isRunning && t('settings.data.webdav.noSync')}
      {lastTime && labelled(t('settings.data.webdav.lastSync'), formatMoment(lastTime))}
    </span>
  )
}
