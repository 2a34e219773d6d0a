import { ExternalLinkIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { SettingsContentColumn } from '@renderer/components/settings'

interface McpMarketEntry {
  name: string
  url: string
  descriptionKey: string
}

const markets: readonly McpMarketEntry[] = [
  {
    name: 'MCP Registry',
    url: 'https://registry.modelcontextprotocol.io',
    descriptionKey: 'settings.mcp.markets.registry',
  },
  { name: 'Smithery', url: 'https://smithery.ai', descriptionKey: 'settings.mcp.markets.smithery' },
  { name: 'Glama', url: 'https://glama.ai/mcp/servers', descriptionKey: 'settings.mcp.markets.glama' },
  { name: 'PulseMCP', url: 'https://www.pulsemcp.com', descriptionKey: 'settings.mcp.markets.pulsemcp' },
  { name: 'MCP.so', url: 'https://mcp.so', descriptionKey: 'settings.mcp.markets.mcp_so' },
  {
    name: 'ModelScope',
    url: 'https://www.modelscope.cn/mcp',
    descriptionKey: 'settings.mcp.markets.modelscope',
  },
]

/** Websites on which people find servers. */
export function McpMarketList() {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn title={t('settings.mcp.findMore')}>
      <ul className="grid grid-cols-2 gap-3 @max-3xl/settings:grid-cols-1">
        {markets.map(({ name, url, descriptionKey }) => (
          <li key={name}>
            <a
              href={url}
              target="_blank"
              rel="noopener noreferrer"
              className="flex h-full flex-col gap-1 rounded-xl border bg-card px-4 py-3 transition-colors hover:bg-accent"
            >
              <span className="flex items-center gap-2 text-sm">
                <span
                  aria-hidden
                  className="flex size-5.5 shrink-0 items-center justify-center rounded-md bg-muted text-xs font-medium"
                >
                  {name[0]}
                </span>
                {name}
                <ExternalLinkIcon aria-hidden className="size-3.5 text-icon" />
              </span>
              <span className="text-xs text-pretty text-muted-foreground">{t(descriptionKey)}</span>
            </a>
          </li>
        ))}
      </ul>
    </SettingsContentColumn>
  )
}
