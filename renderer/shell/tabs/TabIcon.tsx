import type { TabRecord } from '@shared/data/cache'

import { getMiniAppsLogoRef } from '@renderer/assets/logos'
import { cn, EmojiIcon } from '@renderer/components/kit'
import { MiniAppIcon } from '@renderer/components/mini-app'
import { toLoadableAddress } from '@renderer/services/fileAddress'

import { findPage } from './pages'

const EMOJI = 'emoji:'

/** The glyph, emoji or picture of a tab. */
export function TabIcon({ tab, size, className }: { tab: TabRecord; size: number; className?: string }) {
  const { icon, url, type } = tab
  if (icon?.startsWith(EMOJI)) {
    const fontSize = Math.round(size * 0.62)
    const emoji = icon.slice(EMOJI.length)
    return <EmojiIcon emoji={emoji} size={size} fontSize={fontSize} className={cn('mr-0', className)} />
  }
  if (icon && getMiniAppsLogoRef(icon)) {
    return <MiniAppIcon app={{ logo: icon, name: '' }} appearance="sidebar" size={size} />
  }
  if (icon) {
    return (
      <img
        data-ui="app.tab-icon"
        src={toLoadableAddress(icon)}
        alt=""
        draggable={false}
        className={cn('shrink-0 rounded-[3px] object-cover', className)}
        style={{ width: size, height: size }}
      />
    )
  }
  const Glyph = type === 'route' ? findPage(url)?.icon : undefined
  return Glyph ? (
    <Glyph aria-hidden size={size} strokeWidth={1.6} className={cn('shrink-0', className)} />
  ) : null
}
