import type { Provider } from '@shared/data/provider'

import { resolveProviderIconRef, useIcon } from '@renderer/assets/logos'
import { ProviderAvatarPrimitive } from '@renderer/components/kit'
import { getProviderDisplayName } from '@renderer/hooks/providers'

export function ServiceLogo({ provider, size }: { provider: Provider; size: number }) {
  const { id, presetProviderId, logo, logoSrc } = provider
  const icon = useIcon(resolveProviderIconRef(logo ?? presetProviderId ?? id))
  return (
    <ProviderAvatarPrimitive
      providerId={id}
      providerName={getProviderDisplayName(provider)}
      logo={icon}
      logoSrc={logoSrc}
      size={size}
    />
  )
}
