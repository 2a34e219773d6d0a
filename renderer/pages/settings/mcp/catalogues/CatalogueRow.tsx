import type { CreateMcpServer } from '@shared/data/mcp'
import { CheckIcon, ExternalLinkIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'

import { ServerLogo } from '../ServerLogo'
import { ServerStatus } from '../ServerStatus'
import type { useAddServer } from './useAddServer'

interface CatalogueRowProps {
  server: CreateMcpServer
  title: string
  description?: ReactNode
  /** A page that tells more. */
  link?: string
  catalogue: ReturnType<typeof useAddServer>
}

/** One server on offer: it can be added, and then opened. */
export function CatalogueRow({ server, title, description, link, catalogue }: CatalogueRowProps) {
  const { t } = useTranslation()
  const added = catalogue.findAdded(server)
  return (
    <div className="flex items-center gap-3 px-4 py-2.5">
      <ServerLogo server={server} />
      <div className="flex min-w-0 grow flex-col gap-0.5">
        <span className="flex min-w-0 items-center gap-1.5 text-sm">
          <span className="truncate" title={title}>
            {title}
          </span>
          {link && (
            <a
              href={link}
              target="_blank"
              rel="noreferrer"
              aria-label={`${title} ↗`}
              className="shrink-0 text-icon hover:text-foreground"
            >
              <ExternalLinkIcon aria-hidden className="size-3.5" />
            </a>
          )}
        </span>
        {description && <span className="line-clamp-2 text-xs text-muted-foreground">{description}</span>}
      </div>
      {added && (
        <span className="shrink-0">
          <ServerStatus server={added} />
        </span>
      )}
      {added ? (
        <Button variant="ghost" size="sm" onClick={() => catalogue.open(added)}>
          <CheckIcon aria-hidden />
          {t('settings.mcp.added')}
        </Button>
      ) : (
        <Button
          variant="outline"
          size="sm"
          aria-label={labelled(t('common.add'), title)}
          loading={catalogue.adding === server}
          onClick={() => void catalogue.add(server)}
        >
          {t('common.add')}
        </Button>
      )}
    </div>
  )
}
