import type { McpServerRecord } from '@shared/data/mcp'

import { Avatar, AvatarFallback, AvatarImage, McpLogo } from '@renderer/components/kit'

export function ServerLogo({ server: { logoUrl } }: { server: Pick<McpServerRecord, 'logoUrl'> }) {
  return (
    <Avatar className="size-8 rounded-lg border bg-background">
      {logoUrl && <AvatarImage src={toUrl(logoUrl)} alt="" />}
      <AvatarFallback className="rounded-lg bg-transparent text-icon">
        <McpLogo aria-hidden className="size-4" />
      </AvatarFallback>
    </Avatar>
  )
}

/** Packages bring their icons as files. */
function toUrl(address: string): string {
  if (/^[a-z][\w+.-]+:/i.test(address)) return address
  const path = address.replaceAll('\\', '/').split('/').map(encodeURIComponent).join('/')
  return `file://${path.startsWith('/') ? '' : '/'}${path.replace('%3A', ':')}`
}
