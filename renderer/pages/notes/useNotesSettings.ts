import type { NotesSortType } from '@shared/data/preference'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'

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
  const { t } = useTranslation()
  const [settings, setSettings] = useMultiplePreferences(DISPLAY)
  const [{ notesPath, sortType }, setPlace] = useMultiplePreferences(PLACE)
  const writers = useMemo(() => {
    // The hooks below have noted what failed.
    const telling = (work: Promise<void>) =>
      void work.catch(() => toast.error(t('notes.settings.save_failed')))
    return {
      updateSettings: (values: Partial<typeof settings>) => telling(setSettings(values)),
      updateNotesPath: (path: string) => telling(setPlace({ notesPath: path })),
      updateSortType: (type: NotesSortType) => telling(setPlace({ sortType: type })),
    }
  }, [t, setSettings, setPlace])
  return { settings, notesPath, sortType, ...writers }
}

export type NotesSettings = ReturnType<typeof useNotesSettings>['settings']
