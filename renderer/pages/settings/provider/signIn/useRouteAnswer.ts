import type { IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import { useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useRouteAnswer')

/** What the main process says to a question that it always answers alike; undefined until it has. */
export function useRouteAnswer<Route extends IpcRoute>(
  route: Route,
  input: IpcInput<Route>,
): IpcOutput<Route> | undefined {
  const question = JSON.stringify(input)
  const [answer, setAnswer] = useState<{ question: string; value: IpcOutput<Route> }>()
  useEffect(() => {
    let isOutdated = false
    ipcApi.request<IpcRoute>(route, JSON.parse(question) as IpcInput<IpcRoute>).then(
      (value) => !isOutdated && setAnswer({ question, value: value as IpcOutput<Route> }),
      (error: unknown) => logger.error(`${route} failed`, error),
    )
    return () => {
      isOutdated = true
    }
  }, [route, question])
  return answer?.question === question ? answer.value : undefined
}
