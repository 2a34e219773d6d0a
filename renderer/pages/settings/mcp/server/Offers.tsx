import type { McpPrompt, McpResource } from '@shared/ipc/mcp'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Badge, CopyButton } from '@renderer/components/kit'
import { SettingGroup, SettingHelpText } from '@renderer/components/settings'

export function Prompts({ prompts }: { prompts: readonly McpPrompt[] }) {
  const { t } = useTranslation()
  return (
    <Offers emptyText={t('settings.mcp.noPrompts')}>
      {prompts.map(({ id, name, title, description, arguments: fields = [] }) => (
        <div key={id} className="flex flex-col gap-1.5 px-4 py-3">
          <span className="text-sm">{title || name}</span>
          {description && <SettingHelpText>{description}</SettingHelpText>}
          {fields.length > 0 && (
            <span className="flex flex-wrap gap-1.5">
              {fields.map((field) => (
                <Badge key={field.name} variant="outline" title={field.description}>
                  {field.name}
                  {field.required && <span className="text-destructive">*</span>}
                </Badge>
              ))}
            </span>
          )}
        </div>
      ))}
    </Offers>
  )
}

export function Resources({ resources }: { resources: readonly McpResource[] }) {
  const { t } = useTranslation()
  return (
    <Offers emptyText={t('settings.mcp.noResources')}>
      {resources.map(({ uri, name, title, description, mimeType }) => (
        <div key={uri} className="flex flex-col gap-1 px-4 py-3">
          <span className="flex items-center gap-2 text-sm">
            <span className="truncate">{title || name}</span>
            {mimeType && <Badge variant="outline">{mimeType}</Badge>}
          </span>
          {description && <SettingHelpText>{description}</SettingHelpText>}
          <span className="flex min-w-0 items-center gap-1 text-xs text-muted-foreground">
            <span className="truncate font-mono" title={uri}>
              {uri}
            </span>
            <CopyButton textToCopy={uri} />
          </span>
        </div>
      ))}
    </Offers>
  )
}

function Offers({ emptyText, children }: { emptyText: string; children: ReactNode[] }) {
  if (children.length === 0) return <p className="px-4 text-sm text-muted-foreground">{emptyText}</p>
  return <SettingGroup>{children}</SettingGroup>
}
