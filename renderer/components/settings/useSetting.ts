import type { PreferenceKey, Preferences } from '@shared/data/preference'
import { useMemo } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { telling } from '@renderer/services/tellFailure'

/**
 * A setting for a control, which stores each change at once. When it can't be stored, the person is told and the
 * control shows the stored value again; the setter answers whether it was.
 */
export function useSetting<Key extends PreferenceKey>(
  key: Key,
): [value: Preferences[Key], store: (value: Preferences[Key]) => Promise<boolean>] {
  const [value, setValue] = usePreference(key)
  return [value, useMemo(() => telling(setValue, 'settings.save_failed'), [setValue])]
}
