import { useEffect } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

import { forgetFavicon, loadFavicon, useFavicon } from './favicons'

interface FallbackFaviconProps {
  hostname: string
  alt?: string
  /** The user has asked for more about the site, so it may hear of that. */
  mayAsk?: boolean
  className?: string
  'data-ui'?: string
}

/** The small icon of a website; until the site has been asked for it, its first letter. */
export function FallbackFavicon({
  hostname,
  alt = '',
  mayAsk = false,
  className,
  ...rest
}: FallbackFaviconProps) {
  const icon = useFavicon(hostname)
  useEffect(() => {
    if (mayAsk && hostname) void loadFavicon(hostname)
  }, [mayAsk, hostname])
  const shared = {
    ...mergeUiProps(rest, 'icons.fallback-favicon'),
    className: cn('inline-flex size-4 shrink-0 items-center justify-center rounded-sm', className),
  }
  if (icon) return <img {...shared} src={icon} alt={alt} onError={() => forgetFavicon(hostname)} />
  return (
    <span
      {...shared}
      aria-hidden={alt === ''}
      aria-label={alt || undefined}
      role={alt ? 'img' : undefined}
      // As a picture of the letter: whoever copies the text around it doesn't want it.
      data-letter={hostname.replace(/^www\./, '')[0]?.toUpperCase()}
      className={cn(
        shared.className,
        'bg-secondary text-2xs leading-none font-medium text-secondary-foreground before:content-[attr(data-letter)]',
      )}
    />
  )
}
