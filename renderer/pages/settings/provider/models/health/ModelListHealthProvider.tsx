import type { Model } from '@shared/data/model'
import { maskApiKey } from '@shared/data/provider'
import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'

import { useProvider, useProviderApiKeys } from '@renderer/hooks/providers'

import { checkModelsHealth, type HealthCheckOptions, type ModelResult } from './checkModels'

export type ModelStatus = ModelResult | { model: Model; checking: true }

interface HealthRun {
  isHealthChecking: boolean
  /** The keys that are switched on; one empty one when there is none. */
  availableApiKeys: readonly string[]
  /** As the user called it, or else masked. */
  nameApiKey: (key: string) => string
  healthCheckOpen: boolean
  openHealthCheck: () => void
  closeHealthCheck: () => void
  /** Stops what is running and forgets the results. */
  resetHealthCheckRun: () => void
  stopHealthCheck: () => void
  startHealthCheck: (options: Omit<HealthCheckOptions, 'signal'>) => Promise<void>
}

interface HealthResults {
  modelStatuses: readonly ModelStatus[]
  modelStatusMap: ReadonlyMap<string, ModelStatus>
}

// Two, so that what only asks whether a check is running isn't drawn again with every result.
const ModelListHealthRunContext = createContext<HealthRun | null>(null)
const ModelListHealthResultsContext = createContext<HealthResults | null>(null)

/** Keeps the check of a provider's models, also while its drawer is closed. */
export function ModelListHealthProvider({
  providerId,
  children,
}: {
  providerId: string
  children: ReactNode
}) {
  const { run, modelStatuses } = useHealthCheck(providerId)
  const results = useMemo(
    () => ({
      modelStatuses,
      modelStatusMap: new Map(modelStatuses.map((status) => [status.model.id as string, status])),
    }),
    [modelStatuses],
  )
  return (
    <ModelListHealthRunContext value={run}>
      <ModelListHealthResultsContext value={results}>{children}</ModelListHealthResultsContext>
    </ModelListHealthRunContext>
  )
}

function required<Value>(value: Value | null): Value {
  if (!value) throw new Error('useModelListHealth must be used within ModelListHealthProvider')
  return value
}

export const useModelListHealthRun = (): HealthRun => required(useContext(ModelListHealthRunContext))

export function useModelListHealth(): HealthRun & HealthResults {
  const results = required(useContext(ModelListHealthResultsContext))
  return { ...useModelListHealthRun(), ...results }
}

const NO_KEY = ['']

function useHealthCheck(providerId: string): { run: HealthRun; modelStatuses: readonly ModelStatus[] } {
  const { data } = useProviderApiKeys(providerId)
  const { provider } = useProvider(providerId)
  const hasPauses = Boolean(provider?.settings.rateLimit)
  const [healthCheckOpen, setHealthCheckOpen] = useState(false)
  const [isHealthChecking, setIsHealthChecking] = useState(false)
  const [modelStatuses, setModelStatuses] = useState<readonly ModelStatus[]>([])
  const controller = useRef<AbortController>(undefined)

  const availableApiKeys = useMemo(() => {
    const keys = data?.keys.flatMap(({ key, isEnabled }) => (isEnabled && key.trim() ? key : [])) ?? []
    return keys.length ? keys : NO_KEY
  }, [data])
  const connection = JSON.stringify([providerId, provider?.endpointConfigs, availableApiKeys])
  useEffect(
    () => () => {
      // What was found at another address or with other keys holds no longer.
      controller.current?.abort()
      setModelStatuses([])
    },
    [connection],
  )

  const nameApiKey = useCallback(
    (key: string) => data?.keys.find((entry) => entry.key === key)?.label || maskApiKey(key),
    [data],
  )

  const run = useMemo((): HealthRun => {
    const stopHealthCheck = () => controller.current?.abort()
    return {
      isHealthChecking,
      availableApiKeys,
      nameApiKey,
      healthCheckOpen,
      openHealthCheck: () => setHealthCheckOpen(true),
      closeHealthCheck: () => setHealthCheckOpen(false),
      stopHealthCheck,
      resetHealthCheckRun: () => {
        stopHealthCheck()
        setModelStatuses([])
      },
      startHealthCheck: async (options) => {
        stopHealthCheck()
        const own = new AbortController()
        controller.current = own
        setIsHealthChecking(true)
        setModelStatuses(options.models.map((model) => ({ model, checking: true })))
        try {
          // In line for their pauses, questions that nobody needs any more would hold up the chats behind them.
          const line = hasPauses && { mostProbes: 1 }
          await checkModelsHealth({ ...options, ...line, signal: own.signal }, (result, index) => {
            if (!own.signal.aborted) setModelStatuses((statuses) => statuses.with(index, result))
          })
        } catch {
          // Stopped (or failed, which is logged): those that were done keep their results.
          if (controller.current === own)
            setModelStatuses((statuses) => statuses.filter(({ checking }) => !checking))
        } finally {
          if (controller.current === own) setIsHealthChecking(false)
        }
      },
    }
  }, [isHealthChecking, availableApiKeys, nameApiKey, healthCheckOpen, hasPauses])
  return { run, modelStatuses }
}
