import type { HttpMethod } from '@shared/data/api/define'
import { useCallback, useRef, useState } from 'react'

import {
  type AnswerOf,
  type CallOptions,
  type CallPath,
  type OptionalArgument,
  resolveTemplate,
} from '@renderer/services/dataApi/paths'
import { IS_DEV, loggerService } from '@renderer/services/LoggerService'

import { useLatest } from '../useLatest'
import { createApiFetcher, invalidate, queryKey, writeEntry } from './queryCache'

const logger = loggerService.withContext('useDataApi')

interface MutationOptions<Args, Result> {
  /** Paths to invalidate afterwards: "/topics" for the list, "/topics/*" for all below it. */
  refresh?: readonly string[] | ((outcome: { args: Args; result: Result }) => readonly string[])
  /** Data that is cached for the mutation's own path until the response is there (optimistic update). */
  optimisticData?: unknown
  onSuccess?: (result: Result) => void
  onError?: (error: Error) => void
}

interface MutationResult<Args, Result> {
  /** Resolves once the lists named by `refresh` are up to date. */
  trigger: (...args: OptionalArgument<Args>) => Promise<Result>
  isLoading: boolean
  error: Error | undefined
}

interface PlainArguments {
  params?: Readonly<Record<string, unknown>>
  query?: unknown
  body?: unknown
}

/**
 * Changes something through the data API:
 *
 *     const { trigger: rename } = useMutation('PATCH', '/topics/:topicId', { refresh: ['/topics'] })
 *     await rename({ params: { topicId }, body: { name } })
 */
export function useMutation<Method extends HttpMethod, Path extends CallPath<Method>>(
  method: Method,
  path: Path,
  options: MutationOptions<CallOptions<Path, Method>, AnswerOf<Path, Method>> = {},
): MutationResult<CallOptions<Path, Method>, AnswerOf<Path, Method>> {
  const [running, setRunning] = useState(0)
  const [error, setError] = useState<Error>()
  const paramsInFlight = useRef<string>(undefined)
  const latest = useLatest(options as MutationOptions<PlainArguments, unknown>)

  const trigger = useCallback(
    async (args: PlainArguments = {}): Promise<unknown> => {
      const target = resolveTemplate(path, args.params)
      const params = args.params && JSON.stringify(args.params)
      if (IS_DEV) warnOfConcurrency(method, path, paramsInFlight.current, params)
      paramsInFlight.current = params
      setRunning((count) => count + 1)
      setError(undefined)
      try {
        return await mutateOnce(method, path, target, args, latest.current)
      } catch (failure) {
        setError(failure as Error)
        throw failure
      } finally {
        setRunning((count) => count - 1)
        if (paramsInFlight.current === params) paramsInFlight.current = undefined
      }
    },
    [method, path, latest],
  )
  const result: unknown = { trigger, isLoading: running > 0, error }
  return result as MutationResult<CallOptions<Path, Method>, AnswerOf<Path, Method>>
}

async function mutateOnce(
  method: HttpMethod,
  template: string,
  path: string,
  args: PlainArguments,
  { refresh, optimisticData, onSuccess, onError }: MutationOptions<PlainArguments, unknown>,
): Promise<unknown> {
  const isOptimistic = optimisticData !== undefined
  if (isOptimistic) await writeEntry(queryKey(path), optimisticData)
  try {
    const result = await createApiFetcher(method)(path, args).catch((error: Error) => {
      onError?.(error)
      throw error
    })
    try {
      if (refresh) await invalidate(typeof refresh === 'function' ? refresh({ args, result }) : refresh)
    } catch (error) {
      // The change itself is stored, so the caller must not try it again.
      logger.warn(`Refresh failed after successful ${method} ${template}; cache may be stale`, { error })
    }
    onSuccess?.(result)
    return result
  } finally {
    if (isOptimistic) await invalidate([path])
  }
}

function warnOfConcurrency(method: string, path: string, running?: string, next?: string): void {
  if (running === undefined || next === undefined || running === next) return
  logger.warn(
    `Concurrent trigger on template useMutation: ${method} ${path}. In-flight params=${running}, new params=${next}. ` +
      'isMutating/error state will be shared between the two calls. Use per-row hook instances with concrete ' +
      `paths (e.g. useMutation('${method}', providerPath(id))) for parallel writes.`,
  )
}
