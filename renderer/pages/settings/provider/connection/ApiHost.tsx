import { ENDPOINT_TYPE } from '@shared/data/model'
import { isVertexProvider, type Provider } from '@shared/data/provider'
import { RotateCcwIcon } from 'lucide-react'
import { Fragment, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Input,
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
} from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { getProviderDisplayName, useProviderPreset } from '@renderer/hooks/providers'
import { labelled, withNote } from '@renderer/i18n/formats'
import { toWebAddress } from '@renderer/services/webAddress'

import { useSaveProvider } from '../panels/useSaveProvider'
import { useProviderMeta } from '../providerMeta'
import { mergeEndpointConfigs } from './endpoints'
import { RequestConfigDrawer } from './RequestConfigDrawer'
import { useProviderEndpoints, useProviderHostPreview } from './useProviderEndpoints'

interface ApiHostProps {
  provider: Provider
  /** Another server has other models. */
  onHostChanged: () => void
}

/** Where the requests go. The address is stored when the field is left. */
export function ApiHost({ provider, onHostChanged }: ApiHostProps) {
  const { t } = useTranslation()
  const { save } = useSaveProvider(provider.id)
  const { isAzureOpenAI } = useProviderMeta(provider.id)
  const [error, setError] = useState<string>()
  const [isConfiguring, setIsConfiguring] = useState(false)
  const endpoints = useProviderEndpoints(provider)
  const { apiHost, setApiHost, providerApiHost, primaryEndpoint } = endpoints
  const { data: preset } = useProviderPreset(provider.id, ['endpointConfigs'])
  const defaultApiHost = preset?.endpointConfigs?.[primaryEndpoint]?.baseUrl
  // Google's follows from the project.
  const isOptional = isVertexProvider(provider)
  const isAnthropic = primaryEndpoint === ENDPOINT_TYPE.ANTHROPIC_MESSAGES
  const { hostPreview, anthropicHostPreview, isApiHostResettable } = useProviderHostPreview({
    provider,
    apiHost,
    anthropicApiHost: isAnthropic ? apiHost : endpoints.anthropicApiHost,
    defaultApiHost,
  })

  const saveHost = async (typed: string) => {
    const host = typed.trim() && toWebAddress(typed)
    if (!host && (typed.trim() || !defaultApiHost)) {
      // An address that was never there is no mistake yet.
      if (typed.trim() || providerApiHost) setError(t('settings.provider.api_host_no_valid'))
      return
    }
    setApiHost(host || defaultApiHost!)
    if (host === providerApiHost) return
    const endpointConfigs = mergeEndpointConfigs(provider.endpointConfigs, {
      [primaryEndpoint]: { baseUrl: host || defaultApiHost! },
    })
    if (await save('save the address', { endpointConfigs })) onHostChanged()
  }

  return (
    <>
      <SettingRow
        label={t('settings.provider.api_host')}
        error={error}
        className="items-start [&>label]:pt-2"
      >
        {(field) => (
          <div className="flex w-96 max-w-full flex-col gap-1">
            <InputGroup size="sm">
              <InputGroupInput
                {...field}
                value={apiHost}
                placeholder={
                  isOptional
                    ? withNote(t('settings.provider.api_host'), t('settings.provider.api_key.optional'))
                    : t('settings.provider.base_url.placeholder')
                }
                aria-invalid={error !== undefined}
                spellCheck={false}
                autoComplete="off"
                onChange={(event) => {
                  setApiHost(event.target.value)
                  setError(undefined)
                }}
                onBlur={() => void saveHost(apiHost)}
                onKeyDown={(event) => {
                  if (event.key === 'Enter' && !event.nativeEvent.isComposing) void saveHost(apiHost)
                }}
              />
              {isApiHostResettable && (
                <InputGroupAddon align="inline-end">
                  <InputGroupButton
                    type="button"
                    size="icon-xs"
                    aria-label={t('common.reset')}
                    title={labelled(t('common.reset'), defaultApiHost!)}
                    onClick={() => void saveHost(defaultApiHost!)}
                  >
                    <RotateCcwIcon size={14} aria-hidden />
                  </InputGroupButton>
                </InputGroupAddon>
              )}
            </InputGroup>
            <div className="flex flex-wrap items-start justify-between gap-x-3 text-xs text-muted-foreground">
              <div className="flex min-w-0 flex-1 basis-40 flex-col wrap-anywhere">
                {apiHost || defaultApiHost || isOptional ? (
                  <span>{breakAtSlashes(hostPreview)}</span>
                ) : (
                  <span>
                    {t('settings.provider.api_host_ask', { name: getProviderDisplayName(provider) })}
                  </span>
                )}
                {!isAnthropic && endpoints.providerAnthropicHost && (
                  <span>{breakAtSlashes(anthropicHostPreview)}</span>
                )}
              </div>
              <ApiHostEndpointButton onClick={() => setIsConfiguring(true)} />
            </div>
          </div>
        )}
      </SettingRow>
      {isAzureOpenAI && (
        <AzureApiVersionField
          apiVersion={endpoints.apiVersion}
          onApiVersionChange={endpoints.setApiVersion}
          onApiVersionCommit={() => {
            const apiVersion = endpoints.apiVersion.trim()
            if (apiVersion !== (provider.settings.apiVersion ?? ''))
              void save('save the API version', { providerSettings: { apiVersion } })
          }}
        />
      )}
      {isConfiguring && <RequestConfigDrawer provider={provider} onClose={() => setIsConfiguring(false)} />}
    </>
  )
}

/** A long address goes on in the next line with a whole word. */
const breakAtSlashes = (address: string): ReactNode =>
  address.split(/(?<=\/)/).map((part, index) => (
    <Fragment key={index}>
      {part}
      <wbr />
    </Fragment>
  ))

const ApiHostEndpointButton = ({ onClick }: { onClick: () => void }) => {
  const { t } = useTranslation()
  return (
    <Button
      data-ui="settings.api-host-endpoint-button"
      variant="link"
      size="xs"
      className="shrink-0 text-xs"
      onClick={onClick}
    >
      {t('settings.provider.more_endpoints.add')}
    </Button>
  )
}

interface AzureApiVersionFieldProps {
  className?: string
  apiVersion: string
  onApiVersionChange: (value: string) => void
  onApiVersionCommit: () => void
}

function AzureApiVersionField({
  className,
  apiVersion,
  onApiVersionChange,
  onApiVersionCommit,
}: AzureApiVersionFieldProps) {
  const { t } = useTranslation()
  return (
    <SettingRow
      label={t('settings.provider.api_version')}
      help={t('settings.provider.azure.apiversion.tip')}
      className={className}
    >
      {(field) => (
        <Input
          {...field}
          value={apiVersion}
          placeholder="2024-xx-xx-preview"
          className="h-8 w-56 text-sm"
          onChange={(event) => onApiVersionChange(event.target.value)}
          onBlur={onApiVersionCommit}
        />
      )}
    </SettingRow>
  )
}
