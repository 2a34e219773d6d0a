import { isOpenClawModel } from '@shared/data/codingTool'
import type { Model, UniqueModelId } from '@shared/data/model'
import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, EditableNumber } from '@renderer/components/kit'
import { SettingGroup, SettingHelpTextRow, SettingRow, useSetting } from '@renderer/components/settings'
import { useProviders } from '@renderer/hooks/providers'
import { ipcApi } from '@renderer/services/ipcApi'

import { ModelField } from '../panel/ModelField'
import { useOpenClawGateway } from './useOpenClawGateway'

/** The model of OpenClaw, and the gateway by which it is reached from chats and the browser. */
export function OpenClawSettings({ isInstalled }: { isInstalled: boolean }) {
  const { t } = useTranslation()
  const { gateway, busy, failure, run } = useOpenClawGateway()
  const [modelId, storeModelId] = useSetting('feature.openclaw.selected_model_id')
  const [port, storePort] = useSetting('feature.openclaw.gateway_port')
  const { providers } = useProviders({ enabled: true })
  const filter = useCallback(
    (model: Model) => {
      const provider = providers.find(({ id }) => id === model.providerId)
      return provider !== undefined && isOpenClawModel(provider, model)
    },
    [providers],
  )

  const status = busy === 'start' ? 'starting' : gateway?.status
  const isOn = status === 'running' || status === 'starting'
  const chooseModel = async (uniqueModelId: UniqueModelId) => {
    const isStored = await storeModelId(uniqueModelId)
    // Else it gets the model when it starts.
    if (isStored && isOn) await run('sync', () => ipcApi.request('openclaw.sync_config', { uniqueModelId }))
  }

  const describe = (): string => {
    if (!isInstalled && !isOn) return t('code.openclaw.not_installed')
    if (busy === 'dashboard') return t('code.openclaw.opening')
    return status ? t(`code.openclaw.status.${status}`, { address: `127.0.0.1:${gateway?.port}` }) : ''
  }
  return (
    <SettingGroup data-ui="code.openclaw">
      <SettingRow label={t('common.model')}>
        <div className="w-60">
          <ModelField
            label={t('common.model')}
            value={modelId}
            filter={filter}
            onSelect={(id) => void chooseModel(id)}
          />
        </div>
      </SettingRow>
      <SettingRow
        label={t('code.openclaw.gateway')}
        help={describe()}
        error={failure && <span className="break-words whitespace-pre-line">{failure}</span>}
      >
        <div className="flex gap-2">
          {status === 'running' && (
            <Button
              size="sm"
              variant="outline"
              loading={busy === 'dashboard'}
              onClick={() => void run('dashboard', () => ipcApi.request('openclaw.open_dashboard'))}
            >
              {t('code.openclaw.dashboard')}
            </Button>
          )}
          {isOn ? (
            <Button
              size="sm"
              variant="outline"
              loading={busy === 'stop'}
              onClick={() => void run('stop', () => ipcApi.request('openclaw.stop'))}
            >
              {t('code.openclaw.stop')}
            </Button>
          ) : (
            <Button
              size="sm"
              variant="outline"
              disabled={!isInstalled || !modelId || !status}
              onClick={() => void run('start', () => ipcApi.request('openclaw.start', {}))}
            >
              {t('code.openclaw.start')}
            </Button>
          )}
        </div>
      </SettingRow>
      <SettingRow label={t('code.openclaw.port')}>
        {({ id }) => (
          <EditableNumber
            id={id}
            size="small"
            align="end"
            precision={0}
            changeOnBlur
            min={1}
            max={65_535}
            disabled={isOn}
            value={port ?? gateway?.port ?? null}
            onChange={(next) => void storePort(next ?? null)}
          />
        )}
      </SettingRow>
      <SettingHelpTextRow>{t('code.openclaw.help')}</SettingHelpTextRow>
    </SettingGroup>
  )
}
