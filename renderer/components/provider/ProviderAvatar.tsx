import type { Provider } from '@shared/data/provider'
import type { CSSProperties } from 'react'

import { getIconDisplayConfig, resolveProviderIconRef, toIconStyle, useIcon } from '@renderer/assets/logos'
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
  const displayConfig = displayContext && getIconDisplayConfig(displayContext, logoId)
  return (
    <ProviderAvatarPrimitive
      providerId={id}
      providerName={getProviderDisplayName(provider)}
      logo={known || preset ? icon : own}
      size={size}
      className={className}
      style={style}
      iconStyle={displayConfig && toIconStyle(displayConfig)}
    />
  )
}
