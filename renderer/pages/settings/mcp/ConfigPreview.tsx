import { isRemoteMcpType } from '@shared/data/mcp'
import { useTranslation } from 'react-i18next'

import { withoutLongBlanks } from '@renderer/components/message/code/directionMarks'

import { getCommandPreview, type ServerConnection, typeOf } from './servers'

/** All that a server will run or ask, for people who have to decide about it. */
export function McpServerConfigPreview({ server }: { server: ServerConnection }) {
  const { t } = useTranslation()
  const type = typeOf(server)
  const isRemote = isRemoteMcpType(type)
  const { name, args = [], env = {}, headers = {} } = server
  const lines = [
    isRemote
      ? { label: t('settings.mcp.url'), value: server.baseUrl }
      : {
          label: t(type === 'inMemory' ? 'settings.mcp.type.in_memory' : 'settings.mcp.command'),
          value: type === 'inMemory' ? [name, ...args].join(' ') : getCommandPreview(server),
        },
    // A server on this computer gets no headers, and a remote one no variables.
    isRemote
      ? { label: t('settings.mcp.headers'), value: join(headers, ': ') }
      : { label: t('settings.mcp.env'), value: join(env, '=') },
    { label: t('settings.mcp.registry'), value: type === 'stdio' ? server.registryUrl : undefined },
  ]
  return (
    <dl data-ui="settings.mcp-server-config-preview" className="flex flex-col gap-2.5 text-sm">
      {lines
        .flatMap(({ label, value }) => (value ? { label, value } : []))
        .map(({ label, value }) => (
          <div key={label} className="flex flex-col gap-1">
            <dt className="text-xs text-muted-foreground">{label}</dt>
            <dd className="rounded-lg bg-muted px-2.5 py-1.5 font-mono text-xs break-all whitespace-pre-wrap select-text">
              {withoutLongBlanks(value)}
            </dd>
          </div>
        ))}
    </dl>
  )
}

const join = (map: Readonly<Record<string, string>>, between: string) =>
  Object.entries(map)
    .map(([key, value]) => key + between + value)
    .join('\n')
