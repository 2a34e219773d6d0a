import { ENDPOINT_TYPE, endpointLabelKey, type EndpointType } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import type { TFunction } from 'i18next'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert, PanelButtons, UnsavedInput } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import { completeAddress } from '@renderer/services/webAddress'
import { tellFailure } from '@renderer/services/tellFailure'

import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'
import {
  ApiKeyField,
  AvatarSection,
  BaseUrlField,
  DuplicateHeader,
  MoreEndpointsDisclosure,
  NameField,
  PresetInstancePicker,
} from './fields'
import {
  buildSubmit,
  CUSTOM_PROVIDER_TEXT_ENDPOINTS,
  duplicateNeedsBaseUrl,
  type EndpointUrls,
  findInvalidCustomProviderCreationUrl,
  findInvalidCustomProviderEndpointUrl,
  followTypedUrl,
  getCustomProviderDefaultChatEndpoint,
  getDuplicateUrls,
  type InvalidUrl,
  isCustomProviderTextEndpoint,
  type ProviderDraft,
  type ProviderEditorMode,
  type ProviderEditorSubmit,
} from './submitValue'

interface ProviderEditorDrawerProps {
  mode: ProviderEditorMode
  /** Services of which an instance can be made. */
  sources: readonly Provider[]
  /** A rejection keeps the drawer open, with all that was typed. */
  onSubmit: (value: ProviderEditorSubmit) => Promise<void>
  onSelectPreset: (source: Provider) => void
  onClose: () => void
}

const MAIN_ENDPOINT = ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

const toDraft = (mode: ProviderEditorMode): ProviderDraft => ({
  name: mode.kind === 'edit' ? mode.provider.name : '',
  baseUrl: '',
  apiKey: '',
  logo: mode.kind === 'edit' ? (mode.provider.logo ?? mode.provider.logoSrc) : undefined,
  stagedFile: undefined,
  logoDirty: false,
  endpointUrls: {},
  preferredChatEndpoint: MAIN_ENDPOINT,
  secondaryUrls: {},
})

/** A new provider of the user's own, another account at a known one, or the name and logo of one that there is. */
export function ProviderEditorDrawer({
  mode,
  sources,
  onSubmit,
  onSelectPreset,
  onClose,
}: ProviderEditorDrawerProps) {
  const { t } = useTranslation()
  const [draft, setDraft] = useState(() => toDraft(mode))
  const [invalidUrl, setInvalidUrl] = useState<InvalidUrl>()
  const [isMoreOpen, setIsMoreOpen] = useState(false)
  const [isSubmitting, setIsSubmitting] = useState(false)
  const [isTouched, setIsTouched] = useState(false)
  const mainUrl = useRef<HTMLInputElement>(null)
  const formId = useId()
  const change = (part: Partial<ProviderDraft>) => setDraft((current) => ({ ...current, ...part }))

  const changeUrl = (type: EndpointType, url: string) => {
    setInvalidUrl(undefined)
    const endpointUrls = { ...draft.endpointUrls, [type]: url }
    change({
      endpointUrls,
      ...(isCustomProviderTextEndpoint(type) && {
        preferredChatEndpoint: followTypedUrl({
          endpointUrls,
          preferredChatEndpoint: draft.preferredChatEndpoint,
        }),
      }),
    })
  }
  const selectPreset = (source: Provider) => {
    const typed = draft.endpointUrls[getCustomProviderDefaultChatEndpoint(draft)]
    const { defaultChatEndpoint } = source
    change({
      ...(typed?.trim() && { baseUrl: typed }),
      preferredChatEndpoint: isCustomProviderTextEndpoint(defaultChatEndpoint)
        ? defaultChatEndpoint
        : MAIN_ENDPOINT,
      secondaryUrls: {},
      endpointUrls: {},
    })
    setInvalidUrl(undefined)
    onSelectPreset(source)
  }

  const findInvalidUrl = (entered: ProviderDraft): InvalidUrl | undefined => {
    if (mode.kind === 'create-custom') return findInvalidCustomProviderCreationUrl(entered.endpointUrls)
    if (mode.kind === 'duplicate' && duplicateNeedsBaseUrl(mode.source))
      return findInvalidCustomProviderEndpointUrl(getDuplicateUrls(mode.source, entered))
    return undefined
  }
  const handleSubmit = async () => {
    setIsTouched(true)
    // Enter leaves no field, so that an address may still stand there as it was typed.
    const urls = Object.entries(draft.endpointUrls).map(([type, url]) => [type, completeAddress(url)])
    const entered = {
      ...draft,
      baseUrl: completeAddress(draft.baseUrl),
      endpointUrls: Object.fromEntries(urls) as EndpointUrls,
    }
    const invalid = findInvalidUrl(entered)
    setInvalidUrl(invalid)
    if (invalid) {
      const isMain = invalid.field === 'textEndpointRequired' || invalid.endpointType === MAIN_ENDPOINT
      if (isMain) mainUrl.current?.focus()
      else setIsMoreOpen(true)
      return
    }
    const value = buildSubmit(mode, entered)
    if (!value) return
    setIsSubmitting(true)
    try {
      await onSubmit(value)
    } catch (error) {
      tellFailure(error, 'settings.provider.save_failed', 'Provider editor submit failed')
    } finally {
      setIsSubmitting(false)
    }
  }

  const invalidText =
    invalidUrl &&
    t(
      invalidUrl.field === 'textEndpointRequired'
        ? 'settings.provider.add.address_required'
        : 'settings.provider.api_host_no_valid',
    )
  const typed = [draft.baseUrl, draft.apiKey, ...Object.values(draft.endpointUrls)]
  const isInvalid = (type: EndpointType) =>
    invalidUrl?.field === 'endpointUrl' && invalidUrl.endpointType === type

  return (
    <ProviderSettingsDrawer
      open
      onClose={onClose}
      title={getTitle(mode, t)}
      footer={
        <PanelButtons
          form={formId}
          submitLabel={t(mode.kind === 'edit' ? 'common.save' : 'common.add')}
          isBusy={isSubmitting}
          onCancel={onClose}
        />
      }
    >
      <div className="flex flex-col gap-5 pr-3">
        <UnsavedInput when={draft.name !== toDraft(mode).name || typed.some(Boolean)} />
        {mode.kind === 'duplicate' && <DuplicateHeader source={mode.source} />}
        <form
          id={formId}
          className="contents"
          onSubmit={(event) => {
            event.preventDefault()
            void handleSubmit()
          }}
        >
          <NameField
            name={draft.name}
            showError={isTouched && !draft.name.trim()}
            onNameChange={(name) => change({ name })}
          />
          {mode.kind === 'create-custom' && (
            <>
              <BaseUrlField
                label={t('settings.provider.api_host')}
                description={t('settings.provider.add.address_help')}
                placeholder={t('settings.provider.base_url.placeholder')}
                value={draft.endpointUrls[MAIN_ENDPOINT] ?? ''}
                error={
                  (invalidUrl?.field === 'textEndpointRequired' || isInvalid(MAIN_ENDPOINT)) && invalidText
                }
                inputRef={mainUrl}
                required
                onChange={(url) => changeUrl(MAIN_ENDPOINT, url)}
                onBlur={() => changeUrl(MAIN_ENDPOINT, completeAddress(draft.endpointUrls[MAIN_ENDPOINT]))}
              />
              <ApiKeyField value={draft.apiKey} onChange={(apiKey) => change({ apiKey })} />
              <MoreEndpointsDisclosure
                open={isMoreOpen}
                primary={MAIN_ENDPOINT}
                values={draft.endpointUrls}
                invalidType={invalidUrl?.field === 'endpointUrl' ? invalidUrl.endpointType : undefined}
                onToggle={() => setIsMoreOpen(!isMoreOpen)}
                onChange={changeUrl}
              />
              {CUSTOM_PROVIDER_TEXT_ENDPOINTS.filter((type) => draft.endpointUrls[type]?.trim()).length >
                1 && (
                <p className="text-xs text-muted-foreground">
                  {t('settings.provider.add.chat_endpoint', {
                    name: t(endpointLabelKey(getCustomProviderDefaultChatEndpoint(draft))),
                  })}
                </p>
              )}
            </>
          )}
          {mode.kind === 'duplicate' && duplicateNeedsBaseUrl(mode.source) && (
            <>
              <BaseUrlField
                label={t('settings.provider.api_host')}
                placeholder={
                  mode.source.endpointConfigs?.[mode.source.defaultChatEndpoint ?? MAIN_ENDPOINT]?.baseUrl ??
                  t('settings.provider.base_url.placeholder')
                }
                value={draft.baseUrl}
                error={invalidText}
                inputRef={mainUrl}
                onChange={(baseUrl) => {
                  setInvalidUrl(undefined)
                  change({ baseUrl })
                }}
                onBlur={() => change({ baseUrl: completeAddress(draft.baseUrl) })}
              />
              <ApiKeyField value={draft.apiKey} onChange={(apiKey) => change({ apiKey })} />
            </>
          )}
          {mode.kind !== 'edit' && invalidUrl && isMoreOpen && (
            <Alert type="error" showIcon message={invalidText} />
          )}
        </form>
        <AvatarSection mode={mode} draft={draft} onChange={change} />
        {mode.kind === 'create-custom' && sources.length > 0 && (
          <PresetInstancePicker sources={sources} onSelect={selectPreset} />
        )}
      </div>
    </ProviderSettingsDrawer>
  )
}

function getTitle(mode: ProviderEditorMode, t: TFunction): string {
  switch (mode.kind) {
    case 'edit':
      return t('common.edit')
    case 'duplicate':
      return t('settings.provider.duplicate.drawer_title', { name: getPresetName(mode.source) })
    case 'create-custom':
      return t('settings.provider.create_custom.title')
  }
}

const getPresetName = ({ id, presetProviderId = id, name }: Provider) =>
  getProviderDisplayName({ id: presetProviderId, name })
