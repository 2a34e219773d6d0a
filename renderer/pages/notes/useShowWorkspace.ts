import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'

/** Whether the list of notes is shown. */
export function useShowWorkspace() {
  const [showWorkspace, store] = usePreference('feature.notes.show_workspace')
  const setShowWorkspace = (isShown: boolean) =>
    void store(isShown).catch((error: unknown) => tellFailure(error, 'notes.settings.save_failed'))
  return { showWorkspace, setShowWorkspace, toggleShowWorkspace: () => setShowWorkspace(!showWorkspace) }
}
