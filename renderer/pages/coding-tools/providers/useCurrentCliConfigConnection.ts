import type { UniqueModelId } from '@shared/data/model'
import { CLI_OWN_LOGIN_PROVIDER_ID, type CodeCli } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { readConnection } from '../config/changeFiles'
import type { CliConnection } from '../config/tools'
import { readCliConfigFiles } from '../config/writing'
import type { ConnectionMatch } from './useConnectionMatch'

const logger = loggerService.withContext('useCurrentCliConfigConnection')

interface CurrentConnectionOptions {
  enabledProvider: Provider | undefined
  selectedCliTool: CodeCli
  /** Changes when the check has to be done again. */
  settingsKey: string
  /** Null while the tool has a model for each kind of work. */
  pinnedModelId: UniqueModelId | null
  matches: ConnectionMatch
}

/** Where the tool's files lead instead, when somebody else has changed them. */
export function useCurrentCliConfigConnection({
  enabledProvider,
  selectedCliTool,
  settingsKey,
  pinnedModelId,
  matches,
}: CurrentConnectionOptions) {
  const [foreign, setForeign] = useState<CliConnection | null>(null)
  useEffect(() => {
    let isWanted = true
    const check = async (): Promise<CliConnection | null> => {
      if (!enabledProvider || enabledProvider.id === CLI_OWN_LOGIN_PROVIDER_ID) return null
      const connection = readConnection(selectedCliTool, await readCliConfigFiles(selectedCliTool))
      if (!connection) return null
      const isOurs = await matches(selectedCliTool, enabledProvider, connection, pinnedModelId)
      return isOurs ? null : connection
    }
    const show = (connection: CliConnection | null) => isWanted && setForeign(connection)
    check().then(show, (error: unknown) => {
      logger.error('Failed to read current CLI config connection:', error)
      show(null)
    })
    return () => {
      isWanted = false
    }
  }, [enabledProvider, selectedCliTool, settingsKey, pinnedModelId, matches])
  return [foreign, setForeign] as const
}
