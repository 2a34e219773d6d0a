import type { NotesSortType } from '@shared/data/preference'
import { useMemo } from 'react'

import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { telling } from '@renderer/services/tellFailure'

const DISPLAY = {
  isFullWidth: 'feature.notes.full_width',
  fontFamily: 'feature.notes.font_family',
  fontSize: 'feature.notes.font_size',
  showTableOfContents: 'feature.notes.show_table_of_contents',
  defaultViewMode: 'feature.notes.default_view_mode',
  defaultEditMode: 'feature.notes.default_edit_mode',
  showTabStatus: 'feature.notes.show_tab_status',
} as const
const PLACE = { notesPath: 'feature.notes.path', sortType: 'feature.notes.sort_type' } as const

/** How notes are shown, and where they are. The writers return at once and tell the user of a failure. */
export function useNotesSettings() {
  const [settings, setSettings] = useMultiplePreferences(DISPLAY)
  const [{ notesPath, sortType }, setPlace] = useMultiplePreferences(PLACE)
  const writers = useMemo(() => {
    const key = 'notes.settings.save_failed'
    return {
      updateSettings: telling((values: Partial<typeof settings>) => setSettings(values), key),
      updateNotesPath: telling((path: string) => setPlace({ notesPath: path }), key),
      updateSortType: telling((type: NotesSortType) => setPlace({ sortType: type }), key),
    }
  }, [setSettings, setPlace])
  return { settings, notesPath, sortType, ...writers }
}

export type NotesSettings = ReturnType<typeof useNotesSettings>['settings']
