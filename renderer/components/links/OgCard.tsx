import { type ReactNode, useEffect, useState } from 'react'

import { Skeleton, uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

import { FallbackFavicon } from './FallbackFavicon'
import { useMetaDataParser } from './useMetaDataParser'

const METADATA_FIELDS = [
  'og:title',
  'og:description',
  'og:image',
  'og:imageAlt',
  'title',
  'description',
  'image',
]

/** What a linked page says of itself. It is asked when the card is open. */
export function OgCard({ link, show }: { link: string; show: boolean }) {
  const { metadata, isLoading, parseMetadata } = useMetaDataParser(link, METADATA_FIELDS)
  useEffect(() => {
    if (show) void parseMetadata()
  }, [show, parseMetadata])
  const hostname = URL.parse(link)?.hostname
  const image = useRemoteImage(metadata['og:image'] ?? metadata['image'])
  if (isLoading) {
    return (
      <div data-ui="ui.og-card" aria-busy className="flex flex-col gap-2 p-3">
        <Skeleton className="h-4 w-2/3" />
        <Skeleton className="h-3 w-full" />
        <Skeleton className="h-3 w-1/2" />
      </div>
    )
  }
  const title = metadata['og:title'] ?? metadata['title'] ?? hostname ?? link
  return (
    <OgCardLayout
      title={title}
      description={metadata['og:description'] ?? metadata['description'] ?? link}
      href={link}
      thumbnail={
        image && (
          <img
            data-ui="ui.og-card"
            src={image}
            alt={metadata['og:imageAlt'] ?? title}
            className="size-full object-cover"
          />
        )
      }
      icons={
        hostname && (
          <>
            <FallbackFavicon hostname={hostname} mayAsk={show} />
            {hostname}
          </>
        )
      }
    />
  )
}

interface OgCardLayoutProps {
  title: string
  description?: string
  href?: string
  thumbnail?: ReactNode
  icons?: ReactNode
}

function OgCardLayout({ title, description, href, thumbnail, icons }: OgCardLayoutProps) {
  const content = (
    <>
      {thumbnail && <div className="aspect-[1.91] overflow-hidden bg-accent">{thumbnail}</div>}
      <div className="flex flex-col gap-1 p-3">
        <h3 className="line-clamp-2 text-sm font-medium">{title}</h3>
        {description && (
          <p className="line-clamp-3 text-xs wrap-anywhere text-muted-foreground">{description}</p>
        )}
        {icons && (
          <p className="flex items-center gap-1.5 truncate pt-1 text-xs text-muted-foreground">{icons}</p>
        )}
      </div>
    </>
  )
  const className = 'og-card block overflow-hidden rounded-[inherit]'
  return href ? (
    <a className={className} href={href} target="_blank" rel="noopener noreferrer">
      {content}
    </a>
  ) : (
    <div className={className}>{content}</div>
  )
}

/** By way of the main process, so that the site learns nothing of the window. */
function useRemoteImage(url: string | undefined): string | undefined {
  const [image, setImage] = useState<{ url: string; dataUrl: string }>()
  useEffect(() => {
    if (!url) return
    const requestId = uuid()
    let isCurrent = true
    ipcApi.request('link_preview.fetch_image', { url, requestId }).then(
      ({ dataUrl }) => isCurrent && dataUrl && setImage({ url, dataUrl }),
      () => {}, // The card does without.
    )
    return () => {
      isCurrent = false
      ipcApi.request('link_preview.cancel', { requestId }).catch(() => {}) // It ends by itself.
    }
  }, [url])
  return image?.url === url ? image?.dataUrl : undefined
}
