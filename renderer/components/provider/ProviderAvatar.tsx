import type { Provider } from '@shared/data/provider'
import type { CSSProperties } from 'react'

import { resolveProviderIconRef, useIcon } from '@renderer/assets/logos'
import { ProviderAvatarPrimitive } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'

interface ProviderAvatarProps {
  provider: Pick<Provider, 'id' | 'name' | 'presetProviderId' | 'logo' | 'logoSrc'>
  size?: number
  className?: string
  style?: CSSProperties
  /** Small logos are drawn larger there. */
  displayContext?: 'provider-list'
}

/** The logo that everybody knows a service by, the one that the user gave it, or its first letter. */
export function ProviderAvatar({
  provider,
  size = 32,
  className,
  style,
  displayContext,
}: ProviderAvatarProps) {
  const { id, presetProviderId, logo, logoSrc } = provider
  // ZentriIN's stands among the pictures of the application.
  const known = id === 'zentriin' ? undefined : resolveProviderIconRef(id)
  const own = logo ?? logoSrc
  const preset = !known && !own && presetProviderId ? resolveProviderIconRef(presetProviderId) : undefined
  const icon = useIcon(known ?? preset)
  const logoId = logo?.startsWith('icon:') ? logo.slice('icon:'.length) : (presetProviderId ?? id)
  return (
    <ProviderAvatarPrimitive
      providerId={id}
      providerName={getProviderDisplayName(provider)}
      logo={known || preset ? icon : own}
      size={size}
      className={className}
      style={style}
      iconStyle={displayContext && getListStyle(logoId)}
    />
  )
}

/** Their drawings fill the whole box already. */
const LARGE_LOGOS = new Set(['zentriin', 'aihubmix', 'lmstudio', 'anthropic', 'yi', 'groq', 'aws-bedrock'])

function getListStyle(logoId: string): CSSProperties {
  const isLarge = LARGE_LOGOS.has(logoId)
  const side = `${(isLarge ? 5 / 7 : 1.2) * 100}%`
  return {
    width: side,
    height: side,
    flexShrink: 0,
    ...(isLarge && { borderRadius: 5, overflow: 'hidden' }),
  }
}
