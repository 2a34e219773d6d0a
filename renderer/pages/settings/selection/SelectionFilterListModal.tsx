import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  TextareaInput,
  UnsavedInput,
} from '@renderer/components/kit'

interface SelectionFilterListModalProps {
  open: boolean
  onClose: () => void
  filterList?: readonly string[]
  /** Answers whether it was stored. */
  onSave: (list: string[]) => Promise<boolean>
}

/** The programs that a filter is about, one a line. */
export function SelectionFilterListModal({
  open,
  onClose,
  filterList = [],
  onSave,
}: SelectionFilterListModalProps) {
  return (
    <Dialog open={open} onOpenChange={(isOpen) => isOpen || onClose()}>
      <DialogContent closeOnOverlayClick={false}>
        <FilterListForm filterList={filterList} onSave={onSave} onClose={onClose} />
      </DialogContent>
    </Dialog>
  )
}

function FilterListForm({
  filterList,
  onSave,
  onClose,
}: Required<Omit<SelectionFilterListModalProps, 'open'>>) {
  const { t } = useTranslation()
  const stored = filterList.join('\n')
  const [text, setText] = useState(stored)
  const save = async () => {
    if (await onSave(parseFilterList(text))) onClose()
  }
  return (
    <>
      <UnsavedInput when={text !== stored} />
      <DialogHeader>
        <DialogTitle>{t('selection.settings.filter_modal.title')}</DialogTitle>
        <DialogDescription>{t('selection.settings.filter_modal.user_tips')}</DialogDescription>
      </DialogHeader>
      <TextareaInput
        autoFocus
        rows={6}
        spellCheck={false}
        aria-label={t('selection.settings.filter_modal.title')}
        className="max-h-[50vh] font-mono text-sm"
        value={text}
        onValueChange={setText}
      />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button onClick={() => void save()}>{t('common.save')}</Button>
      </DialogFooter>
    </>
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
