import type { Model } from '@shared/data/model'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { getI18n, useTranslation } from 'react-i18next'

import {
  Alert,
  Button,
  Field,
  FieldDescription,
  FieldLabel,
  ModelAvatar,
  OptionSelect,
  SegmentedControl,
  say,
  Switch,
} from '@renderer/components/kit'
import { formatDecimal, formatList, labelled } from '@renderer/i18n/formats'
import {
  classifyError,
  type HealthCheckError,
  healthCheckErrorToDisplayString,
} from '@renderer/services/errors'

import { ProviderSettingsDrawer } from '../../ProviderSettingsDrawer'
import { ModelHealth } from '../ModelListRows'
import { getModelHealthCheckSkipReason, type KeyResult } from './checkModels'
import { type ModelStatus, useModelListHealth, useModelListHealthRun } from './ModelListHealthProvider'

const TIMEOUTS = [15, 30, 60]
const ALL_KEYS = 'all'

/** Asks every model of a provider the smallest question there is, with each of its keys. */
export function HealthCheckDrawer({ models }: { models: readonly Model[] }) {
  const { t } = useTranslation()
  const health = useModelListHealth()
  const { availableApiKeys, isHealthChecking, modelStatuses, healthCheckOpen } = health
  const [keyChoice, setKeyChoice] = useState(ALL_KEYS)
  const [isConcurrent, setIsConcurrent] = useState(true)
  const [timeout, setTimeout] = useState(TIMEOUTS[0]!)

  const [checkable, skipped] = useMemo(() => {
    const isSkipped = (model: Model) => getModelHealthCheckSkipReason(model) !== null
    return [models.filter((model) => !isSkipped(model)), models.filter(isSkipped)]
  }, [models])
  const apiKeys =
    availableApiKeys[Number(keyChoice)] !== undefined
      ? [availableApiKeys[Number(keyChoice)]!]
      : availableApiKeys
  const count = checkable.length * apiKeys.length
  const done = modelStatuses.filter(({ checking }) => !checking).length

  /** Others see how the models have answered. */
  const sayResult = useEffectEvent(() => {
    if (modelStatuses.length === 0) return
    const failed = modelStatuses.flatMap((status) =>
      !status.checking && status.kind === 'failed' ? status.model.name : [],
    )
    const progress = t('settings.models.check.progress', { done, total: modelStatuses.length })
    say(
      failed.length
        ? `${progress}\n${labelled(t('settings.models.check.failed'), formatList(failed))}`
        : progress,
    )
  })
  useEffect(() => {
    if (!isHealthChecking) sayResult()
  }, [isHealthChecking])

  return (
    <ProviderSettingsDrawer
      open={healthCheckOpen}
      onClose={health.closeHealthCheck}
      title={t('settings.models.check.title')}
      description={t('settings.models.check.explanation')}
      contentClassName="sm:[--dialog-width:480px]"
      footer={
        <div className="flex items-center justify-end gap-2">
          {isHealthChecking && (
            <span className="mr-auto text-xs text-muted-foreground tabular-nums">
              {t('settings.models.check.progress', { done, total: modelStatuses.length })}
            </span>
          )}
          {!isHealthChecking && modelStatuses.length > 0 && (
            <Button variant="outline" onClick={health.resetHealthCheckRun}>
              {t('settings.models.check.clear')}
            </Button>
          )}
          {isHealthChecking ? (
            <Button variant="outline" onClick={health.stopHealthCheck}>
              {t('settings.models.check.stop')}
            </Button>
          ) : (
            <Button
              disabled={checkable.length === 0}
              onClick={() =>
                void health.startHealthCheck({
                  models: checkable,
                  apiKeys,
                  isConcurrent,
                  timeout: timeout * 1000,
                })
              }
            >
              {t('settings.models.check.start', { count })}
            </Button>
          )}
        </div>
      }
    >
      <div className="flex flex-col gap-4 pr-3">
        {availableApiKeys.length > 1 && (
          <Field>
            <FieldLabel htmlFor="health-key">{t('settings.provider.api_key.label')}</FieldLabel>
            <OptionSelect
              id="health-key"
              size="sm"
              value={keyChoice}
              disabled={isHealthChecking}
              options={[
                { value: ALL_KEYS, label: t('settings.models.check.all_keys') },
                ...availableApiKeys.map((key, index) => ({
                  value: String(index),
                  label: health.nameApiKey(key),
                })),
              ]}
              onValueChange={setKeyChoice}
            />
          </Field>
        )}
        <Field orientation="horizontal">
          <FieldLabel htmlFor="health-concurrent">{t('settings.models.check.concurrent')}</FieldLabel>
          <Switch
            id="health-concurrent"
            size="sm"
            checked={isConcurrent}
            disabled={isHealthChecking}
            onCheckedChange={setIsConcurrent}
          />
        </Field>
        <Field orientation="horizontal">
          <FieldLabel>{t('settings.models.check.timeout')}</FieldLabel>
          <SegmentedControl
            size="sm"
            aria-label={t('settings.models.check.timeout')}
            disabled={isHealthChecking}
            value={String(timeout)}
            options={TIMEOUTS.map((seconds) => ({
              value: String(seconds),
              label: t('settings.models.check.seconds', { count: seconds }),
            }))}
            onValueChange={(seconds) => setTimeout(Number(seconds))}
          />
        </Field>
        {skipped.length > 0 && (
          <FieldDescription>{t('settings.models.check.skipped', { count: skipped.length })}</FieldDescription>
        )}
        {checkable.length === 0 && <Alert message={t('settings.models.check.none')} />}
        <ul className="flex flex-col divide-y">
          {modelStatuses.map((status) => (
            <HealthRow key={status.model.id} status={status} />
          ))}
        </ul>
      </div>
    </ProviderSettingsDrawer>
  )
}

export const HealthCheckModelAvatar = ({ model }: { model: Model }) => <ModelAvatar model={model} size={22} />

function HealthRow({ status }: { status: ModelStatus }) {
  const { model } = status
  return (
    <li className="flex flex-col gap-1 py-2">
      <div className="flex items-center gap-2.5 text-sm">
        <HealthCheckModelAvatar model={model} />
        <span className="min-w-0 flex-1 truncate" title={model.apiModelId}>
          {model.name}
        </span>
        <ModelHealth status={status} />
      </div>
      {!status.checking &&
        status.kind === 'failed' &&
        status.keyResults.map((result) => <KeyResultRow key={result.key} result={result} />)}
    </li>
  )
}

/** Those of our own are written for people. */
const isFromService = ({ name, i18nKey }: HealthCheckError): boolean =>
  !i18nKey && (name?.startsWith('AI_') ?? false)

function describeFailure(error: HealthCheckError): string {
  const { t } = getI18n()
  if (/timeout/i.test(error.message ?? '')) return t('settings.models.check.too_slow')
  const { category, i18nKey } = classifyError(error)
  if (isFromService(error) && category !== 'unknown') return t(i18nKey)
  return healthCheckErrorToDisplayString(error) || t('settings.models.check.failed')
}

/** Tells a key that was refused from a service that is busy, slow or dead. */
function KeyResultRow({ result }: { result: KeyResult }) {
  const { t } = useTranslation()
  const { nameApiKey } = useModelListHealthRun()
  return (
    <div className="flex items-baseline gap-2 pl-8 text-xs">
      {result.key && <span className="shrink-0 text-muted-foreground">{nameApiKey(result.key)}</span>}
      {result.kind === 'ok' ? (
        <span className="text-success">
          {t('settings.models.check.latency', { seconds: formatDecimal(result.latency / 1000, 1) })}
        </span>
      ) : (
        <span className="min-w-0 wrap-anywhere">
          <span className="text-destructive">
            {result.isBusy ? t('settings.models.check.busy') : describeFailure(result.error)}
          </span>
          {!result.isBusy && isFromService(result.error) && (
            <span className="block text-muted-foreground">
              {healthCheckErrorToDisplayString(result.error)}
            </span>
          )}
        </span>
      )}
    </div>
  )
}
