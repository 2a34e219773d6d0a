import type { Provider } from '@shared/data/provider'
import { getProviderHostTopology } from '@shared/data/provider'
import { type FormEvent, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  Button,
  Field,
  FieldDescription,
  FieldLabel,
  Input,
  SecretInput,
} from '@renderer/components/kit'
import { ProviderAvatar } from '@renderer/components/provider'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import {
  aiErrorDetail,
  classifyError,
  formatErrorDetails,
  formatErrorMessage,
  isFromService,
} from '@renderer/services/errors'
import { toWebAddress } from '@renderer/services/webAddress'

import { hasOwnAddress } from './services'
import { StepHeading } from './StepHeading'
import { type Connection, isKeyRefused, useConnection } from './useConnection'

interface ServiceFormProps {
  title: string
  provider: Provider | undefined
  onConnect: (connection: Connection) => void
}

export function ServiceForm({ title, provider, onConnect }: ServiceFormProps) {
  const { t } = useTranslation()
  const { connect } = useConnection()
  const [name, setName] = useState(provider?.name ?? '')
  const [address, setAddress] = useState(provider ? getProviderHostTopology(provider).primaryBaseUrl : '')
  const [key, setKey] = useState('')
  const [isConnecting, setIsConnecting] = useState(false)
  const [failure, setFailure] = useState<unknown>()

  const hasKey = Boolean(provider?.apiKeys.length)
  const isAddressAsked = !provider || hasOwnAddress(provider)
  const needsKey = !isAddressAsked && !hasKey
  // What runs on the user's own machine seldom has one.
  const beginsWithKey = !isAddressAsked || hasKey
  const webAddress = toWebAddress(address)
  const isComplete = (provider || name.trim()) && webAddress && (!needsKey || key.trim())
  const keyPage = provider?.websites?.apiKey

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (!isComplete || isConnecting) return
    setIsConnecting(true)
    setFailure(undefined)
    try {
      onConnect(await connect({ provider, name, address: webAddress, key }))
    } catch (error) {
      setFailure(error)
      setIsConnecting(false)
    }
  }

  return (
    <form className="flex flex-col gap-5" onSubmit={(event) => void submit(event)}>
      <StepHeading
        icon={provider && <ProviderAvatar provider={provider} size={40} className="border" />}
        title={title}
      >
        {!provider
          ? t('setup.service.other_description')
          : (needsKey || provider.authOptional) &&
            t(needsKey ? 'setup.key.explanation' : 'setup.service.local', {
              name: getProviderDisplayName(provider),
            })}
      </StepHeading>
      {!provider && (
        <TextField
          autoFocus
          label={t('settings.provider.add.name.label')}
          placeholder={t('setup.service.name_placeholder')}
          value={name}
          onChange={setName}
        />
      )}
      {isAddressAsked && (
        <TextField
          autoFocus={provider !== undefined && !beginsWithKey}
          label={t('settings.provider.api_host')}
          placeholder={t('settings.provider.base_url.placeholder')}
          value={address}
          onChange={setAddress}
        />
      )}
      <KeyField
        value={key}
        onChange={setKey}
        isRefused={failure !== undefined && getFailureKey(failure, isAddressAsked) === KEY_REFUSED}
        placeholder={t(
          hasKey
            ? 'setup.key.stored'
            : needsKey
              ? 'settings.provider.api_key.placeholder'
              : 'setup.key.optional',
        )}
        hasFocus={beginsWithKey}
      >
        {keyPage && (
          <a href={keyPage} target="_blank" rel="noreferrer" className="text-link hover:underline">
            {t('settings.provider.api_key.get')}
          </a>
        )}
      </KeyField>
      {failure !== undefined && <Failure failure={failure} hasTypedAddress={isAddressAsked} />}
      <Button type="submit" size="lg" className="self-start" disabled={!isComplete} loading={isConnecting}>
        {t('setup.key.connect')}
      </Button>
    </form>
  )
}

function Failure({ failure, hasTypedAddress }: { failure: unknown; hasTypedAddress: boolean }) {
  const { t } = useTranslation()
  const detail = detailOf(failure)
  const key = getFailureKey(failure, hasTypedAddress)
  if (key === 'error.diagnosis.unknown') {
    return <Alert type="error" showIcon message={formatErrorMessage(detail)} />
  }
  // Only a service has more to say than the text does.
  const description = isFromService(detail) ? formatErrorDetails(detail) : undefined
  return <Alert type="error" showIcon message={t(key)} description={description} />
}

const KEY_REFUSED = 'setup.key.refused'
const detailOf = (failure: unknown) => aiErrorDetail(failure) ?? (failure as Error)

function getFailureKey(failure: unknown, hasTypedAddress: boolean): string {
  const { category, i18nKey } = classifyError(detailOf(failure))
  if (category === 'auth' && isKeyRefused(failure)) return KEY_REFUSED
  if (category !== 'network') return i18nKey
  return hasTypedAddress ? 'setup.service.unreachable' : 'error.diagnosis.network'
}

interface TextFieldProps {
  label: string
  placeholder: string
  value: string
  onChange: (value: string) => void
  autoFocus?: boolean
}

function TextField({ label, onChange, ...rest }: TextFieldProps) {
  const id = useId()
  return (
    <Field>
      <FieldLabel htmlFor={id}>{label}</FieldLabel>
      <Input id={id} spellCheck={false} {...rest} onChange={(event) => onChange(event.target.value)} />
    </Field>
  )
}

interface KeyFieldProps {
  value: string
  onChange: (value: string) => void
  placeholder: string
  isRefused: boolean
  hasFocus: boolean
  children: ReactNode
}

function KeyField({ value, onChange, placeholder, isRefused, hasFocus, children }: KeyFieldProps) {
  const { t } = useTranslation()
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    if (!isRefused) return
    // The next key takes the place of the refused one, of which only dots are seen.
    input.current?.focus()
    input.current?.select()
  }, [isRefused])
  return (
    <Field data-invalid={isRefused}>
      <div className="flex items-baseline justify-between text-sm">
        <FieldLabel htmlFor={id}>{t('settings.provider.api_key.label')}</FieldLabel>
        {children}
      </div>
      <SecretInput
        ref={input}
        id={id}
        showLabel={t('settings.provider.api_key.show_key')}
        autoFocus={hasFocus}
        aria-invalid={isRefused}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <FieldDescription>{t('setup.key.privacy')}</FieldDescription>
    </Field>
  )
}
