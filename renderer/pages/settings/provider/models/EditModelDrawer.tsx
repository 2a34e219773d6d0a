import { CURRENCY, type Model, type ModelPricing, type UpdateModelDto } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { EditableNumber, Field, FieldLabel, OptionSelect, Switch } from '@renderer/components/kit'
import { useModelMutations } from '@renderer/hooks/models'
import { tellFailure } from '@renderer/services/tellFailure'

import { keepTyped } from '../panels/keepTyped'
import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'
import {
  applyModelPurpose,
  areModelClassificationsEqual,
  buildModelCapabilities,
  buildModelInputModalities,
  followPurpose,
  getInitialModelClassification,
  getProviderChatEndpointTypes,
  inferModelPurpose,
  type ModelClassification,
  type Purpose,
  type PurposeFields,
  toPurposeFields,
} from './modelClassification'
import {
  LabelledInput,
  ModelClassificationFields,
  ModelContextWindowFields,
  ModelEndpointTypeSelect,
  ModelPurposeFields,
  type TokenTexts,
} from './modelFields'
import { getModelGroupName } from './groupNames'
import { useModelErrorMessage } from './useModelDeletion'

interface EditModelDrawerProps {
  provider: Provider
  /** Absent while no model is being changed. */
  model: Model | undefined
  onClose: () => void
}

/** Every change counts at once; only what was changed is sent. */
export function EditModelDrawer({ provider, model, onClose }: EditModelDrawerProps) {
  const { t } = useTranslation()
  // What was shown last stays in sight while the drawer closes.
  const [shown, setShown] = useState(model)
  if (model && model !== shown) setShown(model)
  return (
    <ProviderSettingsDrawer
      open={model !== undefined}
      onClose={onClose}
      title={t('settings.models.edit')}
      description={shown?.apiModelId}
    >
      {shown && <EditModelForm key={shown.id} provider={provider} model={shown} />}
    </ProviderSettingsDrawer>
  )
}

const toText = (value: number | null | undefined): string => (value == null ? '' : String(value))

const toTexts = (model: Model, groupName: string) => ({
  name: model.name,
  group: groupName,
  contextWindow: toText(model.contextWindow),
  maxInputTokens: toText(model.maxInputTokens),
  maxOutputTokens: toText(model.maxOutputTokens),
  input: toText(model.pricing?.input.perMillionTokens),
  output: toText(model.pricing?.output.perMillionTokens),
  cacheRead: toText(model.pricing?.cacheRead?.perMillionTokens),
})
type Texts = ReturnType<typeof toTexts>
type PriceField = 'input' | 'output' | 'cacheRead'

function EditModelForm({ provider, model }: { provider: Provider; model: Model }) {
  const { t } = useTranslation()
  const { updateModel } = useModelMutations()
  const getMessage = useModelErrorMessage()
  const groupName = getModelGroupName(t, provider.id, model.group ?? '')
  const stored = toTexts(model, groupName)
  const [texts, setTexts] = useState(stored)
  const chatEndpointTypes = getProviderChatEndpointTypes(provider)
  const purposeFields = toPurposeFields(model)
  const purpose = inferModelPurpose(purposeFields)
  const classification = getInitialModelClassification(model)
  const currency = model.pricing?.input.currency ?? CURRENCY.USD

  const save = async (changes: UpdateModelDto, tried = texts): Promise<void> => {
    try {
      await updateModel(provider.id, model.apiModelId, changes)
    } catch (error) {
      setTexts((now) => keepTyped(now, tried, stored))
      tellFailure(new Error(getMessage(error), { cause: error }))
    }
  }
  const field = (name: keyof Texts) => ({
    value: texts[name],
    onChange: ({ target }: React.ChangeEvent<HTMLInputElement>) =>
      setTexts({ ...texts, [name]: target.value }),
  })

  const saveName = () => {
    const name = texts.name.trim()
    if (!name) setTexts({ ...texts, name: model.name })
    else if (name !== model.name) void save({ name })
  }
  const saveGroup = () => {
    const group = texts.group.trim()
    if (group !== groupName) void save({ group })
  }
  const saveTokens = (name: keyof TokenTexts) => {
    if (texts[name] === toText(model[name])) return
    void save({ [name]: texts[name] ? Number(texts[name]) : null })
  }
  const savePrice = (name: PriceField, price: number | null) => {
    const next = { ...texts, [name]: toText(price) }
    setTexts(next)
    void save({ pricing: toPricing(model, next, currency) }, next)
  }
  const saveClassification = (next: ModelClassification) => {
    if (areModelClassificationsEqual(next, classification)) return
    void save({
      capabilities: buildModelCapabilities(model.capabilities, next),
      inputModalities: buildModelInputModalities(model.inputModalities ?? [], next),
    })
  }
  const savePurpose = (fields: PurposeFields, next: Purpose) => {
    const followed = { ...classification, primaryType: followPurpose(classification.primaryType, next) }
    void save({
      ...fields,
      // A model of pictures keeps what its purpose says; for any other the person's own words count.
      ...(next === 'chat' && { capabilities: buildModelCapabilities(fields.capabilities ?? [], followed) }),
    })
  }

  return (
    <div className="flex flex-col gap-4 pr-3">
      <LabelledInput label={t('settings.models.add.model_name')} {...field('name')} onBlur={saveName} />
      <LabelledInput label={t('settings.models.add.group_name')} {...field('group')} onBlur={saveGroup} />
      <ModelPurposeFields
        purpose={purpose}
        chatEndpointType={chatEndpointTypes.find((type) => type === model.endpointTypes?.[0])}
        chatEndpointTypes={chatEndpointTypes}
        onPurposeChange={(next) =>
          savePurpose(
            applyModelPurpose(purposeFields, next, {
              previousPurpose: purpose,
              chatEndpointType: chatEndpointTypes[0],
            }),
            next,
          )
        }
        onChatEndpointTypeChange={(chatEndpointType) =>
          void save(applyModelPurpose(purposeFields, 'chat', { previousPurpose: purpose, chatEndpointType }))
        }
      />
      {purpose === 'chat' && (
        <>
          <ModelClassificationFields value={classification} onChange={saveClassification} />
          <Field>
            <FieldLabel>{t('settings.models.add.endpoint_types')}</FieldLabel>
            <ModelEndpointTypeSelect
              value={model.endpointTypes ?? []}
              onChange={(endpointTypes) => void save({ endpointTypes })}
            />
          </Field>
        </>
      )}
      <Field orientation="horizontal">
        <FieldLabel htmlFor="model-streaming">{t('settings.models.edit_streaming')}</FieldLabel>
        <Switch
          id="model-streaming"
          size="sm"
          checked={model.supportsStreaming}
          onCheckedChange={(supportsStreaming) => void save({ supportsStreaming })}
        />
      </Field>
      <ModelContextWindowFields
        values={texts}
        onChange={(name, text) => setTexts({ ...texts, [name]: text })}
        onBlur={saveTokens}
      />
      <Field>
        <FieldLabel htmlFor="model-currency">{t('settings.models.price.currency')}</FieldLabel>
        <OptionSelect
          id="model-currency"
          size="sm"
          value={currency}
          disabled={!model.pricing}
          options={[...new Set([...Object.values(CURRENCY), currency])].map((code) => ({
            value: code,
            label: code,
          }))}
          onValueChange={(next) => {
            const pricing = toPricing(model, texts, next)
            if (pricing) void save({ pricing })
          }}
        />
      </Field>
      {(['input', 'output', 'cacheRead'] as const).map((name) => (
        <Field key={name}>
          <FieldLabel htmlFor={`model-price-${name}`}>{t(`settings.models.price.${name}`)}</FieldLabel>
          <EditableNumber
            id={`model-price-${name}`}
            className="w-full"
            min={0}
            changeOnBlur
            value={texts[name] ? Number(texts[name]) : null}
            onChange={(price) => savePrice(name, price)}
          />
        </Field>
      ))}
    </div>
  )
}

/** A price that nobody knows stays unknown: nothing typed is not the same as free. */
function toPricing(model: Model, texts: Texts, currency: string): ModelPricing | null {
  const tier = (text: string) => ({ perMillionTokens: text ? Number(text) : null, currency })
  const { input, output, cacheRead } = texts
  const others = Object.keys(model.pricing ?? {}).some(
    (name) => !['input', 'output', 'cacheRead'].includes(name),
  )
  if (!input && !output && !cacheRead && !others) return null
  const { cacheRead: _old, ...rest } = model.pricing ?? {}
  return {
    ...rest,
    input: tier(input),
    output: tier(output),
    ...(cacheRead && { cacheRead: tier(cacheRead) }),
  }
}
