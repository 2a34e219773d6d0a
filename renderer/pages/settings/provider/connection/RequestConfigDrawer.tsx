import { CHAT_ENDPOINT_TYPES, ENDPOINT_TYPE, endpointLabelKey, type EndpointType } from '@shared/data/model'
import {
  type EndpointConfigs,
  getEndpointUrl,
  getPrimaryEndpoint,
  type Provider,
} from '@shared/data/provider'
import { PlusIcon, XIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Badge,
  Button,
  CodeEditor,
  Field,
  FieldDescription,
  FieldLabel,
  IconButton,
  Input,
  PageSidePanelSection,
  PanelButtons,
  SegmentedControl,
  toast,
  UnsavedInput,
} from '@renderer/components/kit'
import { useProvider } from '@renderer/hooks/providers'
import { labelled } from '@renderer/i18n/formats'
import { completeAddress } from '@renderer/services/webAddress'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import { useProviderModelSync } from '../models/useProviderModelSync'
import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'
import {
  type EndpointDrafts,
  findInvalidProviderImageEndpointDraft,
  findInvalidSecondaryEndpointUrl,
  type ImageEndpointDraft,
  mergeEndpointConfigs,
  mergeProviderImageEndpointDraft,
  validateApiHost,
} from './endpoints'
import { findUnsendableHeader, headersToRows, parseHeadersJsonDraft, rowsToHeadersObject } from './headers'

const logger = loggerService.withContext('ProviderRequestConfig')

const DEFAULT_CHAT_ENDPOINT_TYPES: ReadonlySet<EndpointType> = new Set(CHAT_ENDPOINT_TYPES)

const toDrafts = (configs: EndpointConfigs = {}): EndpointDrafts =>
  Object.fromEntries(
    Object.entries(configs).map(([type, config]) => [type, { baseUrl: getEndpointUrl(config) ?? '' }]),
  )

const IMAGE_ENDPOINTS = [
  ['imageGenerationBaseUrl', ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION],
  ['imageEditBaseUrl', ENDPOINT_TYPE.OPENAI_IMAGE_EDIT],
] as const

/** All addresses of a provider, which of them chats use, and the headers that every request carries. */
export function RequestConfigDrawer({ provider, onClose }: { provider: Provider; onClose: () => void }) {
  const { t } = useTranslation()
  const { updateProvider } = useProvider(provider.id)
  const { syncProviderModels } = useProviderModelSync(provider.id)
  const primaryEndpoint = getPrimaryEndpoint(provider)
  const stored = provider.endpointConfigs
  const [endpointDrafts, setEndpointDrafts] = useState(() => {
    const { [IMAGE_ENDPOINTS[0][1]]: _made, [IMAGE_ENDPOINTS[1][1]]: _edited, ...rest } = toDrafts(stored)
    return rest as EndpointDrafts
  })
  const [defaultChatEndpoint, setDefaultChatEndpoint] = useState(primaryEndpoint)
  const [imageEndpointDraft, setImageEndpointDraft] = useState<ImageEndpointDraft>(() => ({
    imageGenerationBaseUrl: getEndpointUrl(stored?.[ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION]) ?? '',
    imageEditBaseUrl: getEndpointUrl(stored?.[ENDPOINT_TYPE.OPENAI_IMAGE_EDIT]) ?? '',
  }))
  const [invalidField, setInvalidField] = useState<EndpointType | keyof ImageEndpointDraft>()
  const headers = useHeadersDraft(provider.settings.extraHeaders)
  const typed = JSON.stringify([endpointDrafts, imageEndpointDraft, headers.read()])
  const [initial] = useState(typed)
  const [isSaving, setIsSaving] = useState(false)

  const chatTypes = [primaryEndpoint, ...CHAT_ENDPOINT_TYPES.filter((type) => type !== primaryEndpoint)]
  const isCandidate = (type: EndpointType) =>
    type === primaryEndpoint || Boolean(stored?.[type]) || Boolean(endpointDrafts[type]?.baseUrl.trim())

  const changeUrl = (type: EndpointType, baseUrl: string) => {
    if (baseUrl === (endpointDrafts[type]?.baseUrl ?? '')) return
    setInvalidField(undefined)
    setEndpointDrafts((drafts) => ({ ...drafts, [type]: { baseUrl } }))
  }
  const changeImageUrl = (field: keyof ImageEndpointDraft, url: string) => {
    if (url === imageEndpointDraft[field]) return
    setInvalidField(undefined)
    setImageEndpointDraft((draft) => ({ ...draft, [field]: url }))
  }
  const refuse = (field: EndpointType | keyof ImageEndpointDraft) => {
    setInvalidField(field)
    toast.error(t('settings.provider.api_host_no_valid'))
  }
  const save = async () => {
    const defaultUrl = endpointDrafts[defaultChatEndpoint]?.baseUrl.trim() ?? ''
    if (provider.authType !== 'iam-gcp' && !(defaultUrl && validateApiHost(defaultUrl)))
      return refuse(defaultChatEndpoint)
    const invalid = findInvalidSecondaryEndpointUrl(endpointDrafts, defaultChatEndpoint)
    if (invalid) return refuse(invalid)
    const invalidImage = findInvalidProviderImageEndpointDraft(imageEndpointDraft)
    if (invalidImage) return refuse(invalidImage)
    const extraHeaders = headers.read()
    if (!extraHeaders) {
      toast.error(t('settings.provider.copilot.invalid_json'))
      return
    }
    const unsendable = findUnsendableHeader(extraHeaders)
    if (unsendable !== undefined) {
      toast.error(t('settings.provider.request_config.header_invalid', { name: unsendable }))
      return
    }

    const endpointConfigs = mergeProviderImageEndpointDraft(
      mergeEndpointConfigs(stored, endpointDrafts),
      imageEndpointDraft,
    )
    // The others move with this one from now on, so its own address must be written down.
    if (defaultChatEndpoint !== primaryEndpoint)
      endpointConfigs[defaultChatEndpoint] = { ...endpointConfigs[defaultChatEndpoint], baseUrl: defaultUrl }
    setIsSaving(true)
    try {
      await updateProvider({ endpointConfigs, defaultChatEndpoint, providerSettings: { extraHeaders } })
    } catch (error) {
      tellFailure(error, 'settings.provider.save_failed', 'Failed to save provider request config', {
        providerId: provider.id,
      })
      setIsSaving(false)
      return
    }
    const previousUrl = stored?.[primaryEndpoint]?.baseUrl?.trim() ?? ''
    if (defaultChatEndpoint !== primaryEndpoint || defaultUrl !== previousUrl) {
      syncProviderModels({ ...provider, endpointConfigs, defaultChatEndpoint }).catch((error: unknown) =>
        logger.error('Background model sync after endpoint change failed', {
          providerId: provider.id,
          error,
        }),
      )
    }
    toast.success(t('message.save.success.title'))
    onClose()
  }

  return (
    <ProviderSettingsDrawer
      open
      onClose={onClose}
      title={t('settings.provider.request_config.title')}
      contentClassName="sm:[--dialog-width:480px]"
      footer={<PanelButtons isBusy={isSaving} onSubmit={save} onCancel={onClose} />}
    >
      <div className="flex flex-col gap-6 pr-3">
        <UnsavedInput when={typed !== initial} />
        <PageSidePanelSection title={t('settings.provider.request_config.endpoints')}>
          {chatTypes.map((type) => {
            const id = `provider-request-config-endpoint-${type}`
            const isDefault = type === defaultChatEndpoint
            return (
              <Field key={type}>
                <div className="flex h-6 items-center justify-between gap-2">
                  <FieldLabel htmlFor={id}>{t(endpointLabelKey(type))}</FieldLabel>
                  {isDefault ? (
                    <Badge variant="secondary">
                      {t('settings.provider.create_custom.endpoint_fields.default_chat')}
                    </Badge>
                  ) : (
                    DEFAULT_CHAT_ENDPOINT_TYPES.has(type) &&
                    isCandidate(type) && (
                      <Button variant="ghost" size="xs" onClick={() => setDefaultChatEndpoint(type)}>
                        {t('settings.provider.create_custom.endpoint_fields.set_default_chat')}
                      </Button>
                    )
                  )}
                </div>
                <Input
                  id={id}
                  value={endpointDrafts[type]?.baseUrl ?? ''}
                  placeholder={t('settings.provider.api_host')}
                  aria-invalid={invalidField === type}
                  autoComplete="off"
                  spellCheck={false}
                  className="text-sm"
                  onChange={({ target: { value } }) => changeUrl(type, value)}
                  onBlur={({ target: { value } }) => changeUrl(type, completeAddress(value))}
                />
                {isDefault && (
                  <FieldDescription>{t('settings.provider.api_host_drawer_hint')}</FieldDescription>
                )}
              </Field>
            )
          })}
          {IMAGE_ENDPOINTS.map(([field, type]) => (
            <Field key={field}>
              <FieldLabel htmlFor={field}>{t(endpointLabelKey(type))}</FieldLabel>
              <Input
                id={field}
                value={imageEndpointDraft[field]}
                placeholder={t('settings.provider.api_host')}
                aria-invalid={invalidField === field}
                autoComplete="off"
                spellCheck={false}
                className="text-sm"
                onChange={({ target: { value } }) => changeImageUrl(field, value)}
                onBlur={({ target: { value } }) => changeImageUrl(field, completeAddress(value))}
              />
            </Field>
          ))}
        </PageSidePanelSection>
        <HeadersSection headers={headers} />
      </div>
    </ProviderSettingsDrawer>
  )
}

type HeadersDraftState = ReturnType<typeof useHeadersDraft>

/** The same headers as rows or as JSON; changing the view takes along what was typed. */
function useHeadersDraft(stored: Record<string, string> | undefined) {
  const [uiMode, setUiMode] = useState<'rows' | 'json'>('rows')
  const [rows, setRows] = useState(() => headersToRows(stored))
  const [jsonDraft, setJsonDraft] = useState('')
  const read = (): Record<string, string> | undefined => {
    if (uiMode === 'rows') return rowsToHeadersObject(rows)
    const parsed = parseHeadersJsonDraft(jsonDraft)
    return parsed.ok ? parsed.headers : undefined
  }
  /** Answers whether what is typed can be shown the other way. */
  const changeMode = (mode: 'rows' | 'json'): boolean => {
    const headers = read()
    if (!headers) return false
    if (mode === 'json') setJsonDraft(JSON.stringify(headers, null, 2))
    else setRows(headersToRows(headers))
    setUiMode(mode)
    return true
  }
  return { uiMode, rows, setRows, jsonDraft, setJsonDraft, read, changeMode }
}

function HeadersSection({ headers }: { headers: HeadersDraftState }) {
  const { t } = useTranslation()
  const { uiMode, rows, setRows, jsonDraft, setJsonDraft, changeMode } = headers
  const change = (id: string, part: { name?: string; value?: string }) =>
    setRows(rows.map((row) => (row.id === id ? { ...row, ...part } : row)))
  return (
    <PageSidePanelSection
      title={t('settings.provider.request_config.headers')}
      actions={
        <SegmentedControl
          size="sm"
          aria-label={t('settings.provider.request_config.headers')}
          value={uiMode}
          options={[
            { value: 'rows', label: t('settings.provider.request_config.rows') },
            { value: 'json', label: 'JSON' },
          ]}
          onValueChange={(mode) => {
            if (!changeMode(mode)) toast.error(t('settings.provider.copilot.invalid_json'))
          }}
        />
      }
    >
      {uiMode === 'json' ? (
        <CodeEditor
          aria-label={t('settings.provider.request_config.headers')}
          language="json"
          value={jsonDraft}
          onChange={setJsonDraft}
          height="12rem"
          className="overflow-hidden rounded-lg border"
        />
      ) : (
        <div className="flex flex-col gap-2">
          {rows.map((row) => (
            <div key={row.id} className="flex items-center gap-2">
              <Input
                value={row.name}
                placeholder={t('common.name')}
                aria-label={t('common.name')}
                spellCheck={false}
                className="h-8 flex-1 text-sm"
                onChange={(event) => change(row.id, { name: event.target.value })}
              />
              <Input
                value={row.value}
                placeholder={t('settings.provider.request_config.value')}
                aria-label={labelled(t('settings.provider.request_config.value'), row.name)}
                spellCheck={false}
                className="h-8 flex-1 text-sm"
                onChange={(event) => change(row.id, { value: event.target.value })}
              />
              <IconButton
                label={labelled(t('common.delete'), row.name)}
                onClick={() => setRows(rows.filter(({ id }) => id !== row.id))}
              >
                <XIcon aria-hidden />
              </IconButton>
            </div>
          ))}
          <Button
            variant="outline"
            size="sm"
            className="self-start"
            onClick={() => setRows([...rows, { id: crypto.randomUUID(), name: '', value: '' }])}
          >
            <PlusIcon aria-hidden />
            {t('settings.provider.request_config.add_header')}
          </Button>
        </div>
      )}
    </PageSidePanelSection>
  )
}
