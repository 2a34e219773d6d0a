import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'

/** Whether the list of notes is shown. */
export function useShowWorkspace() {
  const { t } = useTranslation()
  const [showWorkspace, store] = usePreference('feature.notes.show_workspace')
  const setShowWorkspace = (isShown: boolean) =>
    void store(isShown).catch(() => toast.error(t('notes.settings.save_failed')))
  return { showWorkspace, setShowWorkspace, toggleShowWorkspace: () => setShowWorkspace(!showWorkspace) }
}
