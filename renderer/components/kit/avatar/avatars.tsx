import { firstCharacter } from '@shared/utils/firstCharacter'
import { createElement, type CSSProperties } from 'react'

import {
  getModelLogoRef,
  IconAvatar,
  type IconObject,
  type ModelWithLogo,
  resolveProviderIconRef,
  useIcon,
} from '@renderer/assets/logos'
import zentriinLogo from '@renderer/assets/logos/zentriin.svg'

import { cn } from '../classes'
import { generateColorFromChar, getForegroundColor } from '../color'
import { Avatar, AvatarFallback, AvatarImage } from '../status/Avatar'

interface LogoAvatarProps {
  /** An icon of the logo catalogue, or the URL of an image. */
  logo?: IconObject | string | null | undefined
  size?: number
  shape?: 'rounded' | 'circle'
  className?: string
}

/** The logo of a mini app or the like. */
export function LogoAvatar({ logo, size = 32, shape = 'rounded', className }: LogoAvatarProps) {
  if (!logo) return null
  const look = cn('border border-border', className)
  if (typeof logo !== 'string') return <IconAvatar icon={logo} size={size} shape={shape} className={look} />
  return (
    <Avatar
      className={cn(shape === 'circle' ? 'rounded-full' : 'rounded-[20%]', look)}
      style={{ width: size, height: size }}
    >
      <AvatarImage src={logo} alt="" className="object-contain" />
    </Avatar>
  )
}

interface ModelAvatarProps {
  model: ModelWithLogo | undefined
  size?: number
  className?: string
}

/** The logo of a model's family, or the first letter of its name. */
export function ModelAvatar({ model, size, className }: ModelAvatarProps) {
  const icon = useIcon(getModelLogoRef(model))
  if (icon) return <IconAvatar icon={icon} size={size} className={className} />
  return (
    <Avatar aria-hidden className={cn('rounded-lg', className)} style={{ width: size, height: size }}>
      <AvatarFallback className="rounded-lg">{firstCharacter(model?.name) || 'M'}</AvatarFallback>
    </Avatar>
  )
}

interface ProviderAvatarProps {
  providerId: string
  providerName?: string
  /** An icon of the logo catalogue, its key after "icon:", or the URL of an image. */
  logo?: IconObject | string | null | undefined
  logoSrc?: string | null | undefined
  size?: number
  className?: string
  style?: CSSProperties
  iconStyle?: CSSProperties
}

const ICON = 'icon:'

/** The logo of a provider; without one, the first letter of its name on a colour derived from that letter. */
export function ProviderAvatarPrimitive({
  providerId,
  providerName,
  logo,
  logoSrc,
  size,
  className,
  style,
  iconStyle,
}: ProviderAvatarProps) {
  const given = logo || logoSrc || (providerId === 'zentriin' ? zentriinLogo : undefined)
  const key = typeof given === 'string' && given.startsWith(ICON) ? given.slice(ICON.length) : undefined
  const loaded = useIcon(key === undefined ? undefined : resolveProviderIconRef(key))
  const shown = key === undefined ? given : loaded

  const background = generateColorFromChar(providerName)
  const letter = (
    <AvatarFallback
      style={{
        backgroundColor: background,
        color: providerName ? getForegroundColor(background) : 'white',
      }}
    >
      {firstCharacter(providerName)}
    </AvatarFallback>
  )

  if (shown && typeof shown !== 'string') {
    const side = size ?? 32
    return (
      <Avatar className={className} style={{ width: side, height: side, ...style }}>
        <AvatarFallback className="bg-background text-foreground">
          {createElement(shown, { style: { width: '100%', height: '100%', ...iconStyle } })}
        </AvatarFallback>
      </Avatar>
    )
  }
  return (
    <Avatar aria-hidden className={className} style={{ width: size, height: size, ...style }}>
      {shown && <AvatarImage src={shown} alt="" draggable={false} />}
      {letter}
    </Avatar>
  )
}
