import { type CreateModelDto, getDefaultGroupName, isUsableModelId } from '@shared/data/model'
import { type Provider } from '@shared/data/provider'
import { type FormEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { PanelButtons, UnsavedInput } from '@renderer/components/kit'
import { useModelMutations, useModels } from '@renderer/hooks/models'
import { useProvider } from '@renderer/hooks/providers'
import { tellFailure } from '@renderer/services/tellFailure'

import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'
import { enableProviderWhenModelsAvailable } from './enableProviderWhenModelsAvailable'
import {
  applyModelPurpose,
  buildModelCapabilities,
  buildModelInputModalities,
  followPurpose,
  getInitialModelClassification,
  getProviderChatEndpointTypes,
  type Purpose,
  splitModelIds,
} from './modelClassification'
import {
  LabelledInput,
  ModelClassificationFields,
  ModelContextWindowFields,
  ModelPurposeFields,
} from './modelFields'
import { useModelErrorMessage } from './useModelDeletion'

const EMPTY = { modelId: '', name: '', group: '', contextWindow: '', maxInputTokens: '', maxOutputTokens: '' }

/** Adds models that the service doesn't list: one with all that is known of it, or several by their ids. */
export function AddModelDrawer({ provider, onClose }: { provider: Provider; onClose: () => void }) {
  const { t } = useTranslation()
  const providerId = provider.id
  const { models } = useModels({ providerId })
  const { createModel } = useModelMutations()
  const { enableProvider } = useProvider(providerId)
  const getMessage = useModelErrorMessage()
  const chatEndpointTypes = getProviderChatEndpointTypes(provider)
  const [form, setForm] = useState(EMPTY)
  const [purpose, setPurpose] = useState<Purpose>('chat')
  const [chatEndpointType, setChatEndpointType] = useState(chatEndpointTypes[0])
  const [classification, setClassification] = useState(() => getInitialModelClassification())
  const [idError, setIdError] = useState<string>()
  const [failure, setFailure] = useState<string>()
  const [isSubmitting, setIsSubmitting] = useState(false)
  const set = (part: Partial<typeof EMPTY>) => setForm({ ...form, ...part })

  const describe = (): Omit<CreateModelDto, 'providerId' | 'modelId' | 'name' | 'group'> => {
    const fields = {
      endpointTypes: chatEndpointType ? [chatEndpointType] : [],
      capabilities: buildModelCapabilities([], classification),
      inputModalities: buildModelInputModalities([], classification),
    }
    const applied = applyModelPurpose(fields, purpose, { previousPurpose: 'chat', chatEndpointType })
    // The usual endpoint needs no mention, and what nobody has said is left to the registry.
    const { endpointTypes, capabilities, inputModalities, outputModalities } = applied
    return {
      ...((purpose !== 'chat' || chatEndpointType !== chatEndpointTypes[0]) && { endpointTypes }),
      ...(capabilities?.length && { capabilities }),
      ...(inputModalities?.length && { inputModalities }),
      ...(outputModalities?.length && { outputModalities }),
    }
  }
  const toNumber = (text: string) => (text ? Number(text) : undefined)

  const submit = async (event?: FormEvent) => {
    event?.preventDefault()
    if (isSubmitting) return
    const ids = splitModelIds(form.modelId)
    if (ids.length === 0) return setIdError(t('common.required_field'))
    if (!ids.every(isUsableModelId)) return setIdError(t('settings.models.add.model_id_signs'))
    const added = ids.filter((id) => !models.some(({ apiModelId }) => apiModelId === id))
    if (added.length === 0) return setIdError(t('error.model.exists'))
    setIsSubmitting(true)
    setFailure(undefined)
    let count = 0
    try {
      for (const modelId of added) {
        const isOne = ids.length === 1
        await createModel({
          providerId,
          modelId,
          name: (isOne && form.name.trim()) || (isOne ? modelId.toUpperCase() : modelId),
          group: (isOne && form.group.trim()) || getDefaultGroupName(modelId),
          ...describe(),
          ...(isOne && {
            contextWindow: toNumber(form.contextWindow),
            maxInputTokens: toNumber(form.maxInputTokens),
            maxOutputTokens: toNumber(form.maxOutputTokens),
          }),
        })
        count += 1
      }
    } catch (error) {
      // The drawer closes when some of the models are there.
      if (count > 0) tellFailure(new Error(getMessage(error), { cause: error }))
      else setFailure(getMessage(error))
    }
    // Switching on fails only with a message of its own; the models are there.
    await enableProviderWhenModelsAvailable(provider, enableProvider, count, 'add-model').catch(
      () => undefined,
    )
    setIsSubmitting(false)
    if (count > 0) onClose()
  }

  return (
    <ProviderSettingsDrawer
      open
      onClose={onClose}
      title={t('settings.models.add.add_model')}
      footer={
        <PanelButtons
          submitLabel={t('settings.models.add.add_model')}
          isBusy={isSubmitting}
          failure={failure}
          onSubmit={submit}
          onCancel={onClose}
        />
      }
    >
      <form className="flex flex-col gap-4 pr-3" onSubmit={(event) => void submit(event)}>
        <UnsavedInput when={Object.values(form).some(Boolean)} />
        <LabelledInput
          label={t('settings.models.add.model_id')}
          description={t('settings.models.add.model_id_help')}
          error={idError}
          value={form.modelId}
          autoFocus
          spellCheck={false}
          onChange={(event) => {
            set({ modelId: event.target.value })
            setIdError(undefined)
          }}
        />
        {splitModelIds(form.modelId).length < 2 && (
          <>
            <LabelledInput
              label={t('settings.models.add.model_name')}
              value={form.name}
              onChange={(event) => set({ name: event.target.value })}
            />
            <LabelledInput
              label={t('settings.models.add.group_name')}
              value={form.group}
              onChange={(event) => set({ group: event.target.value })}
            />
          </>
        )}
        <ModelPurposeFields
          purpose={purpose}
          chatEndpointType={chatEndpointType}
          chatEndpointTypes={chatEndpointTypes}
          onPurposeChange={(next) => {
            setPurpose(next)
            setClassification({
              ...classification,
              primaryType: followPurpose(classification.primaryType, next),
            })
          }}
          onChatEndpointTypeChange={setChatEndpointType}
        />
        {purpose === 'chat' && (
          <ModelClassificationFields value={classification} onChange={setClassification} />
        )}
        {splitModelIds(form.modelId).length < 2 && (
          <ModelContextWindowFields values={form} onChange={(field, text) => set({ [field]: text })} />
        )}
        <button type="submit" hidden />
      </form>
    </ProviderSettingsDrawer>
  )
}
