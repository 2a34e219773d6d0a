import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, toast } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { useAppInfo } from '@renderer/hooks/useAppInfo'
import { usePreference } from '@renderer/hooks/usePreference'
import { telling } from '@renderer/services/tellFailure'

/** The folder of all notes: chosen first, then taken. Without an own one the default folder is meant. */
export function NotesFolderSetting() {
  const { t } = useTranslation()
  const [stored, store] = usePreference('feature.notes.path')
  const { data: info } = useAppInfo()
  const [chosen, setChosen] = useState<string>()
  const [isSelecting, setIsSelecting] = useState(false)

  const select = async () => {
    setIsSelecting(true)
    await telling(
      async () => {
        const title = t('notes.settings.data.current_work_directory')
        const folder = await window.api.file.selectFolder({ title })
        if (folder) setChosen(folder)
      },
      'notes.settings.data.select_directory_failed',
      'Failed to select directory:',
    )()
    setIsSelecting(false)
  }
  const apply = () =>
    telling(
      async () => {
        if (!chosen) return void toast.error(t('notes.settings.data.path_required'))
        if (!(await window.api.file.validateNotesDirectory(chosen))) {
          return void toast.error(t('notes.settings.data.invalid_directory'))
        }
        await store(chosen)
        setChosen(undefined)
        toast.success(t('notes.settings.data.path_updated'))
      },
      'notes.settings.data.apply_path_failed',
      'Failed to apply notes path:',
    )()
  const reset = () =>
    telling(
      async () => {
        // Empty, so that it stays right when the data move.
        await store('')
        setChosen(undefined)
        toast.success(t('notes.settings.data.reset_to_default'))
      },
      'notes.settings.data.reset_failed',
      'Failed to reset to default:',
    )()
  const shown = chosen ?? (stored || info?.notesPath)
  return (
    <SettingGroup>
      <SettingRow
        label={t('notes.settings.data.current_work_directory')}
        help={
          <>
            <span title={shown} className="font-mono break-all select-text">
              {shown}
            </span>
            {(stored || chosen) && <span className="block">{t('notes.settings.data.not_in_backups')}</span>}
          </>
        }
      >
        <span className="flex gap-2">
          {chosen && (
            <Button size="sm" onClick={() => void apply()}>
              {t('notes.settings.data.apply')}
            </Button>
          )}
          <Button size="sm" variant="outline" disabled={isSelecting} onClick={() => void select()}>
            {t('notes.settings.data.select')}
          </Button>
          {(stored || chosen) && (
            <Button size="sm" variant="outline" onClick={() => void reset()}>
              {t('common.reset')}
            </Button>
          )}
        </span>
      </SettingRow>
    </SettingGroup>
  )
}
