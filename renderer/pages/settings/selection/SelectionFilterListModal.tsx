import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FormDialog, TextareaInput, UnsavedInput } from '@renderer/components/kit'

interface SelectionFilterListModalProps {
  open: boolean
  onClose: () => void
  filterList?: readonly string[]
  /** Answers whether it was stored. */
  onSave: (list: string[]) => Promise<boolean>
}

/** The programs that a filter is about, one a line. */
export function SelectionFilterListModal({ open, ...dialog }: SelectionFilterListModalProps) {
  return open && <FilterListDialog {...dialog} />
}

function FilterListDialog({ filterList = [], onSave, onClose }: Omit<SelectionFilterListModalProps, 'open'>) {
  const { t } = useTranslation()
  const stored = filterList.join('\n')
  const [text, setText] = useState(stored)
  const save = async () => {
    if (await onSave(parseFilterList(text))) onClose()
  }
  return (
    <FormDialog
      title={t('selection.settings.filter_modal.title')}
      description={t('selection.settings.filter_modal.user_tips')}
      submitLabel={t('common.save')}
      onSubmit={save}
      onClose={onClose}
    >
      <UnsavedInput when={text !== stored} />
      <TextareaInput
        autoFocus
        rows={6}
        spellCheck={false}
        aria-label={t('selection.settings.filter_modal.title')}
        className="max-h-[50vh] font-mono text-sm"
        value={text}
        onValueChange={setText}
      />
    </FormDialog>
  )
}

const parseFilterList = (text: string): string[] => [
  ...new Set(
    text
      .toLowerCase()
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean),
  ),
]
