import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { CircleCheckIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  Button,
  Combobox,
  Field,
  FieldLabel,
  ModelAvatar,
  OptionSelect,
  say,
} from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { useModels } from '@renderer/hooks/models'
import { formatDecimal } from '@renderer/i18n/formats'
import { formatErrorMessage } from '@renderer/services/errors'

import { checkApi, getModelHealthCheckSkipReason } from '../models/health/checkModels'
import { useModelListHealthRun } from '../models/health/ModelListHealthProvider'
import { fetchResolvedProviderModels } from '../models/useProviderModelSync'
import { ProviderSettingsDrawer } from '../ProviderSettingsDrawer'

const TIMEOUT_MS = 15_000

interface ConnectionCheckProps {
  provider: Provider
  onOpenModelHealthCheck: () => void
  onRequestModelPullGuide: () => void
}

const isCheckable = (model: Model) => getModelHealthCheckSkipReason(model) === null

type Outcome = { kind: 'works'; detail: string } | { kind: 'failed'; reason: string }

/**
 * Says whether the service answers. Asking one of its models is the surest way; while there is none, the list of its
 * models serves.
 */
export function ConnectionCheck({
  provider,
  onOpenModelHealthCheck,
  onRequestModelPullGuide,
}: ConnectionCheckProps) {
  const { t } = useTranslation()
  const { models } = useModels({ providerId: provider.id })
  const [isOpen, setIsOpen] = useState(false)
  const [isChecking, setIsChecking] = useState(false)
  const [outcome, setOutcome] = useState<Outcome>()
  // What was said of another address or another key holds no longer.
  const connection = JSON.stringify([provider.endpointConfigs, provider.apiKeys])
  const [seenConnection, setSeenConnection] = useState(connection)
  if (seenConnection !== connection) {
    setSeenConnection(connection)
    setOutcome(undefined)
  }
  const checkableModels = models.filter(isCheckable)

  const run = async (check: () => Promise<string>): Promise<boolean> => {
    setIsChecking(true)
    setOutcome(undefined)
    try {
      const detail = await check()
      setOutcome({ kind: 'works', detail })
      say(`${t('settings.provider.check_success')}\n${detail}`)
      return true
    } catch (error) {
      setOutcome({ kind: 'failed', reason: formatErrorMessage(error) })
      return false
    } finally {
      setIsChecking(false)
    }
  }
  const ask = async (model: Model, apiKey = ''): Promise<string> => {
    const { signal } = new AbortController()
    const { latency } = await checkApi(model.id, { apiKey, timeout: TIMEOUT_MS, signal })
    return t('settings.provider.check_answered', {
      name: model.name,
      seconds: formatDecimal(latency / 1000, 1),
    })
  }
  const checkList = async () => {
    const works = await run(async () => {
      const offered = await fetchResolvedProviderModels(provider.id)
      // The list of some services comes with the program, and says nothing of the service.
      const asked = provider.modelListSource === 'registry' && offered.find(isCheckable)
      return asked ? ask(asked) : t('settings.provider.check_models_found', { count: offered.length })
    })
    if (works) onRequestModelPullGuide()
  }
  const startConnectionCheck = async (model: Model, apiKey: string) => {
    if (await run(() => ask(model, apiKey))) setIsOpen(false)
  }

  return (
    <>
      <SettingRow
        label={
          outcome?.kind === 'works' ? (
            <span className="flex items-center gap-1.5">
              <CircleCheckIcon size={15} aria-hidden className="text-success" />
              {t('settings.provider.check_success')}
            </span>
          ) : (
            t('settings.provider.check_title')
          )
        }
        help={outcome?.kind === 'works' ? outcome.detail : undefined}
        error={!isOpen && outcome?.kind === 'failed' ? outcome.reason : undefined}
      >
        <Button
          size="sm"
          variant="outline"
          loading={isChecking && !isOpen}
          onClick={() => {
            if (checkableModels.length === 0) return void checkList()
            setOutcome(undefined)
            setIsOpen(true)
          }}
        >
          {t('settings.provider.check')}
        </Button>
      </SettingRow>
      {isOpen && (
        <ProviderConnectionCheckDrawer
          models={checkableModels}
          connectionError={outcome?.kind === 'failed' ? outcome.reason : undefined}
          isSubmitting={isChecking}
          onClose={() => setIsOpen(false)}
          onStart={(model, apiKey) => void startConnectionCheck(model, apiKey)}
          onOpenModelHealthCheck={() => {
            setIsOpen(false)
            onOpenModelHealthCheck()
          }}
        />
      )}
    </>
  )
}

interface ProviderConnectionCheckDrawerProps {
  models: readonly Model[]
  connectionError: string | undefined
  isSubmitting: boolean
  onClose: () => void
  onStart: (model: Model, apiKey: string) => void
  onOpenModelHealthCheck: () => void
}

function ProviderConnectionCheckDrawer({
  models,
  connectionError,
  isSubmitting,
  onClose,
  onStart,
  onOpenModelHealthCheck,
}: ProviderConnectionCheckDrawerProps) {
  const { t } = useTranslation()
  const { availableApiKeys, nameApiKey } = useModelListHealthRun()
  const [modelId, setModelId] = useState<string>(models[0]!.id)
  const [keyIndex, setKeyIndex] = useState('0')
  const model = models.find(({ id }) => id === modelId) ?? models[0]!
  return (
    <ProviderSettingsDrawer
      open
      onClose={onClose}
      title={t('settings.provider.check_title')}
      footer={
        <div className="flex items-center justify-between gap-2">
          <Button variant="link" size="sm" onClick={onOpenModelHealthCheck}>
            {t('settings.provider.check_all')}
          </Button>
          <Button
            autoFocus
            loading={isSubmitting}
            onClick={() => onStart(model, availableApiKeys[Number(keyIndex)] ?? '')}
          >
            {t('settings.provider.check')}
          </Button>
        </div>
      }
    >
      <div className="flex flex-col gap-4 pr-3">
        <Field>
          <FieldLabel htmlFor="check-model">{t('common.model')}</FieldLabel>
          <Combobox
            id="check-model"
            options={models.map((option) => ({
              value: option.id as string,
              label: option.name,
              model: option,
            }))}
            renderOption={({ model: option }) => renderModelOptionContent(option)}
            searchPlaceholder={t('models.search_placeholder')}
            emptyText={t('models.no_matches')}
            value={model.id}
            onChange={setModelId}
          />
        </Field>
        {availableApiKeys.length > 1 && (
          <Field>
            <FieldLabel htmlFor="check-key">{t('settings.provider.api_key.label')}</FieldLabel>
            <OptionSelect
              id="check-key"
              value={keyIndex}
              options={availableApiKeys.map((key, index) => ({
                value: String(index),
                label: nameApiKey(key),
              }))}
              onValueChange={setKeyIndex}
            />
          </Field>
        )}
        {connectionError && (
          <Alert
            type="error"
            showIcon
            message={t('settings.provider.check_failed')}
            description={connectionError}
          />
        )}
      </div>
    </ProviderSettingsDrawer>
  )
}

const renderModelOptionContent = (model: Model) => (
  <span
    data-ui="settings.render-model-option-content"
    title={model.name}
    className="flex min-w-0 items-center gap-2"
  >
    <ModelAvatar model={model} size={20} />
    <span className="truncate">{model.name}</span>
  </span>
)
