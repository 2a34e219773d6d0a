import { isSafeExternalUrl } from '@shared/utils/externalUrl'

import { mergeUiProps } from '@renderer/components/kit'

import type { ElementProps } from './types'

/** A link leads to the system's browser, or nowhere. Its address is shown, whatever its text says. */
export function Link({ node: _node, href = '', children, title, ...rest }: ElementProps<'a'>) {
  const props = mergeUiProps(rest, 'chat.link')
  if (href.startsWith('#'))
    return (
      <span {...props} className="link">
        {children}
      </span>
    )
  if (!isSafeExternalUrl(href)) return <span {...props}>{children}</span>
  // First, and as the browser reads it: a long title could push it out of sight, and letters can look like others.
  const address = URL.parse(href)?.href
  return (
    <a
      {...props}
      className="text-link"
      href={href}
      title={title ? `${address}\n${title}` : address}
      target="_blank"
      rel="noreferrer"
    >
      {children}
    </a>
  )
}
