import { isNavigableRoute } from '@shared/navigation/navigableRoutes'
import { isSafeExternalUrl } from '@shared/utils/externalUrl'
import type { Element } from 'hast'

import { Button, cn, mergeUiProps } from '@renderer/components/kit'
import { getWebHostname, hasSameUrl, Hyperlink } from '@renderer/components/links'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import { CitationTooltip } from '../../citations/CitationTooltip'
import { useChatMarkdownRender } from '../context'
import { findChild } from '../tree/walk'
import { FileLink } from './FileMention'
import type { ElementProps } from './types'

/** A link leads to the system's browser, to a page of the application, to a file, or nowhere. */
export function Link({ node, href = '', children, title, className, ...rest }: ElementProps<'a'>) {
  const registry = useChatMarkdownRender()?.citationRegistry
  const props = mergeUiProps(rest, 'chat.link')
  if (href.startsWith('#')) {
    return (
      <span {...props} className="link">
        {children}
      </span>
    )
  }
  const [path = '', query = ''] = href.split('?')
  if (isNavigableRoute(path)) return <PageLink path={path} query={query} label={children} />
  if (!isSafeExternalUrl(href)) {
    return (
      <span {...props}>
        <FileLink href={href}>{children}</FileLink>
      </span>
    )
  }

  const sup = node && findChild(node, 'sup')
  const citation = sup && registry?.get(citationNumber(sup))
  // First, and as the browser reads it: a long title could push it out of sight, and letters can look like others.
  const address = URL.parse(href)?.href
  // Its clicks have to reach the window, which opens links outside whatever keys are held.
  const link = {
    ...props,
    className: cn('text-link', !className && !sup && 'hover:underline', className),
    href,
    target: '_blank',
    rel: 'noreferrer',
  }
  if (citation && hasSameUrl(citation.url, href)) {
    return (
      <CitationTooltip citation={citation}>
        <a {...link}>{children}</a>
      </CitationTooltip>
    )
  }
  return (
    <Hyperlink href={getWebHostname(href) && href}>
      <a {...link} title={title ? `${address}\n${title}` : address}>
        {children}
      </a>
    </Hyperlink>
  )
}

const citationNumber = ({ properties }: Element) =>
  Number(properties['dataCitation'] ?? properties['data-citation'])

interface PageLinkProps {
  path: string
  query: string
  label: React.ReactNode
}

function PageLink({ path, query, label }: PageLinkProps) {
  const navigateToRoute = useOptionalMessageListActions()?.navigateToRoute
  return (
    <Button
      variant="outline"
      size="xs"
      data-ui="chat.link"
      disabled={!navigateToRoute}
      onClick={() => navigateToRoute?.({ path, query: Object.fromEntries(new URLSearchParams(query)) })}
    >
      {label}
    </Button>
  )
}
