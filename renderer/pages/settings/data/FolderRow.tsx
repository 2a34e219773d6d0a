import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

interface FolderRowProps {
  label: string
  /** Empty while none is chosen. */
  folder: string
  /** Shown in place of a folder. */
  noneText: string
  onChoose: () => unknown
  onClear: () => unknown
}

/** A setting for a folder that one can also do without. */
export function FolderRow({ label, folder, noneText, onChoose, onClear }: FolderRowProps) {
  const { t } = useTranslation()
  return (
    <SettingRow
      label={label}
      help={folder ? <span className="font-mono break-all select-text">{folder}</span> : noneText}
    >
      <span className="flex gap-2">
        {folder && (
          <Button variant="outline" size="sm" onClick={onClear}>
            {t('settings.data.local.directory.stop')}
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={onChoose}>
          {t('settings.data.local.directory.select')}
        </Button>
      </span>
    </SettingRow>
  )
}
