import { endpointLabelKey, type EndpointType, MODALITY, USED_ENDPOINT_TYPES } from '@shared/data/model'
import { EarIcon, EyeIcon, LightbulbIcon, type LucideIcon, VideoIcon, WrenchIcon } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  Combobox,
  Field,
  FieldDescription,
  FieldLabel,
  Input,
  OptionSelect,
  RadioGroup,
  RadioGroupItem,
  TogglePill,
} from '@renderer/components/kit'
import { formatList } from '@renderer/i18n/formats'

import {
  CAPABILITY_TOGGLES,
  type CapabilityToggle,
  INPUT_MEDIA,
  type InputMedium,
  type ModelClassification,
  onlyDigits,
  type PrimaryType,
  PRIMARY_TYPES,
  type Purpose,
  PURPOSE_LABEL_KEYS,
  PURPOSES,
} from './modelClassification'

/** The fields that the drawers for new and for stored models share. */

export const MODEL_ENDPOINT_OPTIONS: readonly { id: EndpointType; label: string }[] = USED_ENDPOINT_TYPES.map(
  (id) => ({ id, label: endpointLabelKey(id) }),
)

const inOptionOrder = (chosen: readonly string[]): EndpointType[] =>
  MODEL_ENDPOINT_OPTIONS.filter(({ id }) => chosen.includes(id)).map(({ id }) => id)

interface EndpointTypesProps {
  value: readonly EndpointType[]
  onChange: (value: EndpointType[]) => void
}

export function ModelEndpointTypeSelect({ value, onChange }: EndpointTypesProps) {
  const { t } = useTranslation()
  return (
    <Combobox
      multiple
      searchable={false}
      aria-label={t('settings.models.add.endpoint_type.placeholder')}
      placeholder={t('settings.models.add.endpoint_type.placeholder')}
      options={MODEL_ENDPOINT_OPTIONS.map(({ id, label }) => ({ value: id as string, label: t(label) }))}
      value={value}
      onChange={(chosen) => onChange(inOptionOrder(chosen))}
      renderValue={(chosen) => (
        <span className={cn('min-w-0 flex-1 truncate text-left', !chosen.length && 'text-muted-foreground')}>
          {formatList(inOptionOrder(chosen).map((id) => t(endpointLabelKey(id)))) ||
            t('settings.models.add.endpoint_types_usual')}
        </span>
      )}
    />
  )
}

interface OptionButtonProps {
  option: { icon?: LucideIcon; label: string }
  selected: boolean
  onClick: () => void
}

function OptionButton({ option: { icon: Icon, label }, selected, onClick }: OptionButtonProps) {
  const { t } = useTranslation()
  return (
    <TogglePill isOn={selected} onClick={onClick}>
      {Icon && <Icon size={13} aria-hidden />}
      {t(label)}
    </TogglePill>
  )
}

const TYPE_LABEL_KEYS: Readonly<Record<PrimaryType, string>> = {
  text: 'models.type.text',
  embedding: 'models.type.embedding',
  rerank: 'models.type.rerank',
  image: 'models.type.image',
}
const TOGGLE_OPTIONS: Readonly<Record<CapabilityToggle, { icon: LucideIcon; label: string }>> = {
  reasoning: { icon: LightbulbIcon, label: 'models.type.reasoning' },
  tools: { icon: WrenchIcon, label: 'models.type.function_calling' },
}
const MEDIUM_OPTIONS: Readonly<Record<InputMedium, { icon: LucideIcon; label: string }>> = {
  [MODALITY.IMAGE]: { icon: EyeIcon, label: 'models.type.vision' },
  [MODALITY.AUDIO]: { icon: EarIcon, label: 'models.type.audio' },
  [MODALITY.VIDEO]: { icon: VideoIcon, label: 'models.type.video' },
}

const toggled = <Item,>(set: ReadonlySet<Item>, item: Item): Set<Item> => {
  const next = new Set(set)
  if (!next.delete(item)) next.add(item)
  return next
}

interface ModelClassificationFieldsProps {
  value: ModelClassification
  onChange: (value: ModelClassification) => void
}

/** What a model is, and what it can do. */
export function ModelClassificationFields({ value, onChange }: ModelClassificationFieldsProps) {
  const { t } = useTranslation()
  return (
    <>
      {value.primaryType && (
        <Field>
          <FieldLabel>{t('settings.models.add.type')}</FieldLabel>
          <div className="flex flex-wrap gap-1.5">
            {PRIMARY_TYPES.filter((type) => type !== 'image' || value.primaryType === 'image').map((type) => (
              <OptionButton
                key={type}
                option={{ label: TYPE_LABEL_KEYS[type] }}
                selected={type === value.primaryType}
                onClick={() => onChange({ ...value, primaryType: type })}
              />
            ))}
          </div>
        </Field>
      )}
      {value.primaryType === 'text' && (
        <Field>
          <FieldLabel>{t('settings.models.add.capabilities')}</FieldLabel>
          <div className="flex flex-wrap gap-1.5">
            {INPUT_MEDIA.map((medium) => (
              <OptionButton
                key={medium}
                option={MEDIUM_OPTIONS[medium]}
                selected={value.inputModalities.has(medium)}
                onClick={() =>
                  onChange({ ...value, inputModalities: toggled(value.inputModalities, medium) })
                }
              />
            ))}
            {CAPABILITY_TOGGLES.map((toggle) => (
              <OptionButton
                key={toggle}
                option={TOGGLE_OPTIONS[toggle]}
                selected={value.capabilities.has(toggle)}
                onClick={() => onChange({ ...value, capabilities: toggled(value.capabilities, toggle) })}
              />
            ))}
          </div>
        </Field>
      )}
    </>
  )
}

type TokenField = 'contextWindow' | 'maxInputTokens' | 'maxOutputTokens'
export type TokenTexts = Record<TokenField, string>

const TOKEN_FIELDS: readonly [field: TokenField, key: string][] = [
  ['contextWindow', 'context_window'],
  ['maxInputTokens', 'max_input_tokens'],
  ['maxOutputTokens', 'max_output_tokens'],
]

interface ModelContextWindowFieldsProps {
  values: TokenTexts
  onChange: (field: TokenField, text: string) => void
  onBlur?: (field: TokenField) => void
}

export function ModelContextWindowFields({ values, onChange, onBlur }: ModelContextWindowFieldsProps) {
  const { t } = useTranslation()
  return TOKEN_FIELDS.map(([field, key]) => (
    <LabelledInput
      key={field}
      label={t(`settings.models.add.${key}.label`)}
      placeholder={t(`settings.models.add.${key}.placeholder`)}
      type="number"
      min={1}
      step={1}
      inputMode="numeric"
      value={values[field]}
      onChange={(event) => onChange(field, onlyDigits(event.target.value))}
      onBlur={() => onBlur?.(field)}
    />
  ))
}

interface LabelledInputProps extends React.ComponentProps<'input'> {
  label: ReactNode
  description?: ReactNode
  error?: ReactNode
}

export function LabelledInput({ label, description, error, className, ...input }: LabelledInputProps) {
  const id = useId()
  return (
    <Field>
      <FieldLabel htmlFor={id}>{label}</FieldLabel>
      <Input
        id={id}
        aria-invalid={Boolean(error) || undefined}
        {...input}
        className={cn('text-sm', className)}
      />
      {description && <FieldDescription>{description}</FieldDescription>}
      {error && (
        <FieldDescription role="alert" className="text-destructive">
          {error}
        </FieldDescription>
      )}
    </Field>
  )
}

interface ModelPurposeFieldsProps {
  purpose: Purpose
  chatEndpointType: EndpointType | undefined
  chatEndpointTypes: readonly EndpointType[]
  onPurposeChange: (purpose: Purpose) => void
  onChatEndpointTypeChange: (type: EndpointType) => void
}

export function ModelPurposeFields({
  purpose,
  chatEndpointType,
  chatEndpointTypes,
  onPurposeChange,
  onChatEndpointTypeChange,
}: ModelPurposeFieldsProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <Field aria-labelledby={id}>
      <FieldLabel id={id}>{t('settings.models.add.purpose.label')}</FieldLabel>
      <FieldDescription>{t('settings.models.add.purpose.description')}</FieldDescription>
      <RadioGroup
        aria-labelledby={id}
        value={purpose}
        onValueChange={(value) => onPurposeChange(value as Purpose)}
      >
        {PURPOSES.map((option) => (
          <label key={option} className="flex items-start gap-2 text-sm leading-5">
            <RadioGroupItem value={option} className="mt-0.5" />
            <span className="shrink-0">{t(PURPOSE_LABEL_KEYS[option].label)}</span>
            <span className="text-xs leading-5 text-muted-foreground">
              {t(PURPOSE_LABEL_KEYS[option].description)}
            </span>
          </label>
        ))}
      </RadioGroup>
      {purpose === 'chat' && chatEndpointTypes.length > 1 && (
        <OptionSelect
          size="sm"
          aria-label={t('settings.models.add.purpose.chat_protocol')}
          value={chatEndpointType ?? chatEndpointTypes[0]}
          options={chatEndpointTypes.map((type) => ({ value: type, label: t(endpointLabelKey(type)) }))}
          onValueChange={onChatEndpointTypeChange}
        />
      )}
    </Field>
  )
}
