import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

type Action = 'install' | 'run' | 'stop'

const STATUS_KEYS = {
  'not-installed': 'not_installed',
  'not-running': 'not_running',
  running: 'running',
} as const
/** What the installer ends with. */
const KNOWN_CODES = new Set(['100', '101', '102', '103', '104', '105', '106', '110'])

const ACTIONS: Readonly<Record<Action, () => Promise<{ success: boolean; message?: string } | void>>> = {
  install: () => ipcApi.request('ovms.install_binary'),
  run: () => ipcApi.request('ovms.start'),
  stop: () => ipcApi.request('ovms.stop'),
}

/** The model server that runs on this computer. */
export function OvmsSettings() {
  const { t } = useTranslation()
  const { data: isSupported } = useIpcQuery('ovms.is_supported', undefined, { freshFor: Infinity })
  const { data: status, error, refetch } = useIpcQuery('ovms.get_status')
  const [busy, setBusy] = useState<Action>()

  const explain = (error: unknown): string => {
    const message = formatErrorMessage(error)
    const code = /code (\d+)/.exec(message)?.[1]
    return code && KNOWN_CODES.has(code) ? t(`ovms.failed.install_code_${code}`) : message
  }
  const act = async (action: Action) => {
    setBusy(action)
    try {
      const result = await ACTIONS[action]()
      if (result && !result.success) throw new Error(result.message)
      await refetch()
    } catch (error) {
      tellFailure(action === 'install' ? new Error(explain(error)) : error, `ovms.failed.${action}`)
    } finally {
      setBusy(undefined)
    }
  }
  const offer = (action: Action, label: string) => (
    <Button
      size="sm"
      variant="outline"
      loading={busy === action}
      disabled={busy !== undefined}
      onClick={() => void act(action)}
    >
      {t(`settings.provider.ovms.${label}`)}
    </Button>
  )
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  if (!status || isSupported === undefined) return null
  return (
    <SettingGroup data-ui="settings.ovms-settings">
      <SettingRow
        label={t('provider.ovms')}
        help={
          isSupported
            ? t(`settings.provider.ovms.status.${STATUS_KEYS[status]}`)
            : t('ovms.failed.install_code_100')
        }
      >
        {isSupported && status === 'not-installed' && offer('install', 'install')}
        {status === 'not-running' && offer('run', 'start')}
        {status === 'running' && offer('stop', 'stop')}
      </SettingRow>
    </SettingGroup>
  )
}
