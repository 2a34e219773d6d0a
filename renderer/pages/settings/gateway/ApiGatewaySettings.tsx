import { createGatewayKey } from '@shared/ai/gatewayKey'
import { EyeIcon, EyeOffIcon, RefreshCwIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ConfirmDialog, CopyButton, IconButton, Input } from '@renderer/components/kit'
import {
  SettingChoice,
  SettingGroup,
  SettingHelpLink,
  SettingRow,
  SettingsContentColumn,
  SettingToggle,
} from '@renderer/components/settings'
import { useApiGateway } from '@renderer/hooks/useApiGateway'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { labelled } from '@renderer/i18n/formats'

import { useExampleModel } from './useExampleModel'

const THIS_COMPUTER = '127.0.0.1'
const EVERYWHERE = '0.0.0.0'

type Gateway = ReturnType<typeof useApiGateway>

/** The gateway through which other programs use the models: its switch, its address and its key. */
export function ApiGatewaySettings() {
  const { t } = useTranslation()
  const gateway = useApiGateway()
  const { apiGatewayConfig, apiGatewayRunning, apiGatewayLoading, apiGatewayFailure } = gateway
  const { startApiGateway, stopApiGateway } = gateway
  const toggle = (on: boolean) => (on ? startApiGateway() : stopApiGateway())
  // It opens at the next start of the program all the same, so the switch stays on.
  const isIdle = apiGatewayConfig.enabled && !apiGatewayRunning && !apiGatewayLoading
  const notRunning = t('settings.api_gateway.not_running')
  return (
    <SettingsContentColumn title={t('settings.menu.api_gateway')}>
      <SettingGroup>
        <SettingToggle
          label={t('settings.api_gateway.enabled')}
          help={t('settings.api_gateway.enabled_help')}
          error={isIdle && (apiGatewayFailure ? labelled(notRunning, apiGatewayFailure) : notRunning)}
          isOn={apiGatewayConfig.enabled}
          disabled={apiGatewayLoading}
          onChange={toggle}
        />
        <Host {...gateway} />
        <Port {...gateway} />
      </SettingGroup>
      <ForPrograms {...gateway} />
    </SettingsContentColumn>
  )
}

/** A gateway that is switched on moves to the new address at once. */
async function move(gateway: Gateway, address: { host?: string; port?: number }): Promise<void> {
  await gateway.setApiGatewayConfig(address)
  if (gateway.apiGatewayConfig.enabled) await gateway.restartApiGateway()
}

function Host(gateway: Gateway) {
  const { t } = useTranslation()
  const { host } = gateway.apiGatewayConfig
  const options = [
    { value: THIS_COMPUTER, label: t('settings.api_gateway.this_computer') },
    { value: EVERYWHERE, label: t('settings.api_gateway.everywhere') },
  ]
  if (!options.some(({ value }) => value === host)) options.push({ value: host, label: host })
  return (
    <SettingChoice
      label={t('settings.api_gateway.host')}
      help={host === THIS_COMPUTER ? undefined : t('settings.api_gateway.everywhere_help')}
      value={host}
      options={options}
      onChange={(value) => move(gateway, { host: value })}
    />
  )
}

function Port(gateway: Gateway) {
  const { t } = useTranslation()
  const { port } = gateway.apiGatewayConfig
  const [draft, setDraft] = useState<string>()
  const isValid = draft === undefined || isPort(draft)
  const commit = () => {
    if (draft === undefined || !isValid) return
    setDraft(undefined)
    if (Number(draft) !== port) void move(gateway, { port: Number(draft) })
  }
  return (
    <SettingRow
      label={t('settings.api_gateway.port')}
      error={isValid ? undefined : t('settings.api_gateway.port_invalid')}
    >
      {(field) => (
        <Input
          {...field}
          inputMode="numeric"
          value={draft ?? port}
          aria-invalid={!isValid}
          className="h-8 w-24 text-sm"
          onChange={(event) => setDraft(event.target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            if (event.key === 'Enter') commit()
            if (event.key === 'Escape') setDraft(undefined)
          }}
        />
      )}
    </SettingRow>
  )
}

const isPort = (text: string): boolean => /^\d{1,5}$/.test(text) && Number(text) >= 1 && Number(text) <= 65535

function ForPrograms(gateway: Gateway) {
  const { t } = useTranslation()
  const example = useExampleModel()
  const { host, port } = gateway.apiGatewayConfig
  const isForAll = host === EVERYWHERE
  const { data: ownAddress } = useIpcQuery('api_gateway.get_network_address', undefined, {
    enabled: isForAll,
  })
  const address = `http://${isForAll ? (ownAddress ?? THIS_COMPUTER) : host}:${port}`
  return (
    <SettingGroup title={t('settings.api_gateway.programs')}>
      <SettingRow
        label={t('settings.api_gateway.address')}
        help={t('settings.api_gateway.address_help', { example })}
      >
        <Copyable text={`${address}/v1`} />
      </SettingRow>
      <SettingRow label={t('settings.api_gateway.address_others')}>
        <Copyable text={address} />
      </SettingRow>
      <GatewayKey {...gateway} />
      {gateway.apiGatewayRunning && (
        <SettingRow label={t('settings.api_gateway.docs')}>
          <SettingHelpLink href={`${address}/api-docs`} className="text-sm">
            {t('settings.api_gateway.docs_open')}
          </SettingHelpLink>
        </SettingRow>
      )}
    </SettingGroup>
  )
}

function Copyable({ text, shown = text }: { text: string; shown?: string }) {
  return (
    <span className="flex min-w-0 items-center gap-2">
      <code className="truncate text-xs text-muted-foreground">{shown}</code>
      <CopyButton textToCopy={text} successFeedback="icon" />
    </span>
  )
}

function GatewayKey({ apiGatewayConfig: { apiKey }, setApiGatewayConfig }: Gateway) {
  const { t } = useTranslation()
  const [isShown, setIsShown] = useState(false)
  const [isAsking, setIsAsking] = useState(false)
  if (!apiKey) {
    return <SettingRow label={t('settings.api_gateway.key')} help={t('settings.api_gateway.key_missing')} />
  }
  const toggle = t('settings.api_gateway.key_show')
  const renew = t('settings.api_gateway.key_renew')
  return (
    <SettingRow label={t('settings.api_gateway.key')}>
      <Copyable text={apiKey} shown={isShown ? apiKey : '•'.repeat(16)} />
      <span className="-ml-4 flex">
        <IconButton label={toggle} aria-pressed={isShown} onClick={() => setIsShown(!isShown)}>
          {isShown ? <EyeOffIcon /> : <EyeIcon />}
        </IconButton>
        <IconButton label={renew} onClick={() => setIsAsking(true)}>
          <RefreshCwIcon />
        </IconButton>
      </span>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={renew}
        description={t('settings.api_gateway.key_renew_help')}
        confirmText={renew}
        onConfirm={() => setApiGatewayConfig({ apiKey: createGatewayKey() })}
      />
    </SettingRow>
  )
}
