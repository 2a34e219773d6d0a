import type { MiniApp } from '@shared/data/miniApp'
import { firstCharacter } from '@shared/utils/firstCharacter'

import { cn } from '@renderer/components/kit'
import { MiniAppLogoAvatar } from '@renderer/components/mini-app'

/** Lies around the entry that is open. */
export function ActiveIndicator({ className }: { className?: string }) {
  return (
    <span
      data-ui="ui.active-indicator"
      aria-hidden
      className={cn(
        'pointer-events-none absolute inset-0 border border-(--sidebar-active-border)',
        className,
      )}
    />
  )
}

export type MiniAppSize = 'sm' | 'md' | 'lg'
const miniAppSizes = { sm: 16, md: 18, lg: 24 }
const letterSizes = { sm: 8, md: 9, lg: 12 }

interface MiniAppIconProps {
  title: string
  miniApp: Pick<MiniApp, 'logo' | 'logoSrc'>
  size?: MiniAppSize
}

/** The logo of a mini app, or its first letter. */
export function MiniAppIcon({ title, miniApp: { logo, logoSrc }, size = 'sm' }: MiniAppIconProps) {
  const pixels = miniAppSizes[size]
  const source = logoSrc ?? logo
  if (source) return <MiniAppLogoAvatar logo={source} size={pixels} />
  return (
    <span
      data-ui="ui.mini-app-icon"
      aria-hidden
      className="flex shrink-0 items-center justify-center rounded-full bg-muted-foreground text-background"
      style={{ width: pixels, height: pixels, fontSize: letterSizes[size] }}
    >
      {firstCharacter(title)}
    </span>
  )
}
