import { TESSERACT_LANGUAGES } from '@shared/data/fileProcessing'
import type { FileProcessorId } from '@shared/data/preference'
import { useTranslation } from 'react-i18next'

import { Badge, Combobox, isWin } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { compareNames, formatLanguage } from '@renderer/i18n/formats'

/** Windows names them as the web does. */
const SYSTEM_LANGUAGES = Object.fromEntries(Object.values(TESSERACT_LANGUAGES).map((tag) => [tag, tag]))

interface OcrLanguagesProps {
  processorId: FileProcessorId
  value: readonly string[]
  onChange: (languages: string[]) => void
}

/** The languages in which pictures are read, where the processor wants to know them. */
export function OcrLanguages({ processorId, value, onChange }: OcrLanguagesProps) {
  const { t } = useTranslation()
  const languages =
    processorId === 'tesseract'
      ? TESSERACT_LANGUAGES
      : processorId === 'system' && isWin
        ? SYSTEM_LANGUAGES
        : undefined
  if (!languages) return null
  const options = Object.entries(languages)
    .map(([code, tag]) => ({ value: code, label: formatLanguage(tag) ?? code }))
    .sort((one, other) => compareNames(one.label, other.label))
  return (
    <SettingRow
      data-ui="settings.tesseract-language-packs"
      label={t('settings.tool.file_processing.fields.languages')}
      help={processorId === 'tesseract' && t('settings.tool.file_processing.languages_help')}
    >
      {(field) => (
        <Combobox
          {...field}
          multiple
          size="sm"
          width={220}
          searchable={false}
          options={options}
          value={value}
          placeholder={t('common.select')}
          emptyText={t('common.no_results')}
          onChange={onChange}
          renderValue={([first, ...others]) =>
            first === undefined ? (
              <span className="flex-1 text-left">{t('common.select')}</span>
            ) : (
              <span className="flex flex-1 items-center gap-1.5">
                {options.find((option) => option.value === first)?.label ?? first}
                {others.length > 0 && <Badge>+{others.length}</Badge>}
              </span>
            )
          }
        />
      )}
    </SettingRow>
  )
}
