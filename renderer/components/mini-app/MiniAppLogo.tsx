import type { MiniApp } from '@shared/data/miniApp'
import { firstCharacter } from '@shared/utils/firstCharacter'
import { createElement } from 'react'

import { getIconDisplayConfig, getMiniAppsLogoRef, toIconStyle, useMiniAppLogo } from '@renderer/assets/logos'
import { cn, LogoAvatar } from '@renderer/components/kit'
import { toLoadableAddress } from '@renderer/services/fileAddress'

interface MiniAppLogoAvatarProps {
  /** The id of a built-in logo, or the address of a picture. */
  logo: string | undefined
  size?: number
  className?: string
}

export function MiniAppLogoAvatar({ logo, size = 32, className }: MiniAppLogoAvatarProps) {
  const icon = useMiniAppLogo(logo)
  if (!icon && getMiniAppsLogoRef(logo)) {
    return (
      <span
        data-ui="icons.mini-app-logo-avatar"
        className={cn('inline-block shrink-0', className)}
        style={{ width: size, height: size }}
      />
    )
  }
  return <LogoAvatar logo={icon ?? logo} size={size} className={cn('shrink-0', className)} />
}

interface MiniAppIconProps {
  app: Pick<MiniApp, 'logo' | 'logoSrc' | 'name'>
  /** The tab bar has no room for a frame. */
  appearance?: 'tile' | 'sidebar'
  size?: number
}

/** The logo of a mini app as large as its drawing wants it, a picture of one's own, or the first letter of its name. */
export function MiniAppIcon({ app, appearance = 'tile', size = 56 }: MiniAppIconProps) {
  const { logo, logoSrc, name } = app
  const ref = logoSrc ? undefined : getMiniAppsLogoRef(logo)
  const icon = useMiniAppLogo(ref && logo)
  const config = getIconDisplayConfig('mini-app', logo)
  const picture = logoSrc ?? (ref ? undefined : logo)
  return (
    <span
      data-ui="ui.mini-app-icon"
      aria-hidden
      className={cn(
        'flex shrink-0 items-center justify-center overflow-hidden text-foreground',
        appearance === 'tile' ? 'rounded-2xl border bg-raised shadow-xs' : 'rounded-[20%]',
      )}
      style={{ width: size, height: size }}
    >
      {icon && createElement(icon, { style: config && toIconStyle(config) })}
      {picture && (
        <img src={toLoadableAddress(picture)} alt="" draggable={false} className="size-full object-cover" />
      )}
      {!ref && !picture && <span style={{ fontSize: size * 0.4 }}>{firstCharacter(name)}</span>}
    </span>
  )
}
