import { useMemo } from 'react'

import { htmlArtifactRequiresUserConsent } from './consentRule'

export const useRequiresConsent = (html: string): boolean =>
  useMemo(() => htmlArtifactRequiresUserConsent(html), [html])
