import type { EndpointType } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { ChevronRightIcon } from 'lucide-react'
import { type ReactNode, type Ref, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  Combobox,
  Field,
  FieldDescription,
  FieldLabel,
  FileButton,
  Input,
  Popover,
  PopoverContent,
  PopoverTrigger,
  ProviderAvatarPrimitive,
  RequiredMark,
  SecretInput,
  toast,
} from '@renderer/components/kit'
import { ProviderAvatar, ProviderLogoPicker } from '@renderer/components/provider'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import { checkEntityImageSize } from '@renderer/services/images'

import {
  type EndpointUrls,
  type ProviderDraft,
  type ProviderEditorMode,
  SECONDARY_ENDPOINT_LABELS,
} from './submitValue'

const presetOf = (source: Provider) => ({ ...source, id: source.presetProviderId ?? source.id })

interface PresetInstancePickerProps {
  sources: readonly Provider[]
  value?: string
  onSelect: (source: Provider) => void
}

/** For who finds that the application knows the service already. */
export function PresetInstancePicker({ sources, value, onSelect }: PresetInstancePickerProps) {
  const { t } = useTranslation()
  const id = useId()
  const options = sources.map((source) => ({
    value: source.id,
    label: getProviderDisplayName(presetOf(source)),
    icon: <ProviderAvatar provider={presetOf(source)} size={20} />,
    source,
  }))
  return (
    <Field data-ui="settings.preset-instance-picker" className="border-t pt-5">
      <FieldLabel htmlFor={id}>{t('settings.provider.create_custom.preset_instance.title')}</FieldLabel>
      <FieldDescription>{t('settings.provider.create_custom.preset_instance.description')}</FieldDescription>
      <Combobox
        id={id}
        options={options}
        value={value}
        placeholder={t('settings.provider.create_custom.preset_instance.placeholder')}
        searchPlaceholder={t('settings.provider.create_custom.preset_instance.search_placeholder')}
        emptyText={t('settings.provider.create_custom.preset_instance.empty')}
        filterOption={(option, search) =>
          `${option.label} ${option.value} ${option.source.name}`
            .toLowerCase()
            .includes(search.trim().toLowerCase())
        }
        onChange={(chosen) => {
          const source = sources.find((candidate) => candidate.id === chosen)
          if (source) onSelect(source)
        }}
      />
    </Field>
  )
}

export const DuplicateHeader = ({ source }: { source: Provider }) => (
  <div data-ui="settings.duplicate-header" className="flex items-center gap-2 text-sm">
    <ProviderAvatar provider={presetOf(source)} size={18} />
    {getProviderDisplayName(presetOf(source))}
  </div>
)

interface AvatarSectionProps {
  mode: ProviderEditorMode
  draft: ProviderDraft
  onChange: (part: Partial<ProviderDraft>) => void
}

export function AvatarSection({ mode, draft: { name, logo }, onChange }: AvatarSectionProps) {
  const { t } = useTranslation()
  const [logoPickerOpen, setLogoPickerOpen] = useState(false)
  const provider = mode.kind === 'edit' ? mode.provider : undefined
  const takeFile = (file: File) => {
    const refusal = checkEntityImageSize(file)
    if (refusal) return void toast.error(refusal)
    if (logo?.startsWith('blob:')) URL.revokeObjectURL(logo)
    onChange({ logo: URL.createObjectURL(file), stagedFile: file, logoDirty: true })
  }
  return (
    <div data-ui="settings.avatar-section" className="flex items-center gap-4">
      <ProviderAvatarPrimitive
        providerId={provider?.id ?? 'provider-editor-preview'}
        providerName={name || 'Provider'}
        logo={logo}
        size={56}
        className="border text-lg"
      />
      <div className="flex flex-wrap gap-2">
        <FileButton
          data-ui="settings.avatar-section.action.upload"
          label={t('settings.general.image_upload')}
          accept="image/png,image/jpeg,image/gif"
          onFile={takeFile}
        />
        <Popover open={logoPickerOpen} onOpenChange={setLogoPickerOpen}>
          <PopoverTrigger asChild>
            <Button size="sm" variant="outline">
              {t('settings.general.avatar.builtin')}
            </Button>
          </PopoverTrigger>
          <PopoverContent className="w-auto p-3">
            <ProviderLogoPicker
              onProviderClick={(logoId) => {
                onChange({ logo: `icon:${logoId}`, stagedFile: undefined, logoDirty: true })
                setLogoPickerOpen(false)
              }}
            />
          </PopoverContent>
        </Popover>
        {logo && (
          <Button
            size="sm"
            variant="ghost"
            onClick={() => onChange({ logo: undefined, stagedFile: undefined, logoDirty: true })}
          >
            {t('settings.general.avatar.reset')}
          </Button>
        )}
      </div>
    </div>
  )
}

interface NameFieldProps {
  name: string
  showError: boolean
  onNameChange: (name: string) => void
}

export function NameField({ name, showError, onNameChange }: NameFieldProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <Field>
      <FieldLabel htmlFor={id}>
        {t('settings.provider.add.name.label')}
        <RequiredMark />
      </FieldLabel>
      <Input
        id={id}
        value={name}
        placeholder={t('settings.provider.add.name.placeholder')}
        maxLength={32}
        autoFocus
        aria-invalid={showError}
        className="text-sm"
        onChange={(event) => onNameChange(event.target.value)}
      />
      {showError && <FieldFault>{t('settings.provider.add.name.required')}</FieldFault>}
    </Field>
  )
}

const FieldFault = ({ children }: { children: ReactNode }) => (
  <FieldDescription role="alert" className="text-destructive">
    {children}
  </FieldDescription>
)

interface BaseUrlFieldProps {
  label: string
  labelAccessory?: ReactNode
  placeholder: string
  value: string
  onChange: (value: string) => void
  required?: boolean
  error?: ReactNode
  description?: ReactNode
  inputRef?: Ref<HTMLInputElement>
  onBlur?: () => void
}

export function BaseUrlField({
  label,
  labelAccessory,
  placeholder,
  value,
  onChange,
  required,
  error,
  description,
  inputRef,
  onBlur,
}: BaseUrlFieldProps) {
  const id = useId()
  return (
    <Field>
      <div className="flex items-center justify-between gap-2">
        <FieldLabel htmlFor={id}>
          {label}
          {required && <RequiredMark />}
        </FieldLabel>
        {labelAccessory}
      </div>
      <Input
        ref={inputRef}
        id={id}
        value={value}
        placeholder={placeholder}
        aria-invalid={Boolean(error)}
        autoComplete="off"
        spellCheck={false}
        className="text-sm"
        onChange={(event) => onChange(event.target.value)}
        onBlur={onBlur}
      />
      {description && <FieldDescription aria-live="polite">{description}</FieldDescription>}
      {error && <FieldFault>{error}</FieldFault>}
    </Field>
  )
}

interface MoreEndpointsDisclosureProps {
  open: boolean
  onToggle: () => void
  primary: EndpointType
  values: EndpointUrls
  invalidType?: EndpointType | undefined
  onChange: (type: EndpointType, url: string) => void
}

/** Servers that speak in other ways, too, or only so. */
export function MoreEndpointsDisclosure({
  open,
  onToggle,
  primary,
  values,
  invalidType,
  onChange,
}: MoreEndpointsDisclosureProps) {
  const { t } = useTranslation()
  const endpoints = SECONDARY_ENDPOINT_LABELS.filter(({ type }) => type !== primary)
  if (endpoints.length === 0) return null
  return (
    <div data-ui="settings.more-endpoints-disclosure" className="flex flex-col gap-4">
      <button
        type="button"
        data-ui="settings.more-endpoints-disclosure.action.toggle"
        aria-expanded={open}
        className="flex items-center gap-1 self-start text-sm text-muted-foreground hover:text-foreground"
        onClick={onToggle}
      >
        <ChevronRightIcon size={14} aria-hidden className={cn('transition-transform', open && 'rotate-90')} />
        {t('settings.provider.more_endpoints.toggle')}
      </button>
      {open &&
        endpoints.map(({ type, labelKey }) => (
          <BaseUrlField
            key={type}
            label={t(labelKey)}
            placeholder={t('settings.provider.base_url.placeholder')}
            value={values[type] ?? ''}
            error={invalidType === type && t('settings.provider.api_host_no_valid')}
            onChange={(url) => onChange(type, url)}
          />
        ))}
    </div>
  )
}

export function ApiKeyField({ value, onChange }: { value: string; onChange: (value: string) => void }) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <Field>
      <FieldLabel htmlFor={id}>{t('settings.provider.api_key.label')}</FieldLabel>
      <SecretInput
        id={id}
        showLabel={t('settings.provider.api_key.show_key')}
        placeholder={t('settings.provider.api_key.placeholder')}
        value={value}
        className="text-sm"
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  )
}
