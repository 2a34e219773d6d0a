import { EyeIcon, FolderClosedIcon, PencilIcon, RotateCcwIcon, Trash2Icon } from 'lucide-react'
import type { TFunction } from 'i18next'

import type { CommandMenuExtraItem } from '@renderer/command'

import type { FileItem } from './fileItems'

interface FileMenuActions {
  onOpen: () => void
  onRestore: () => void
  onDelete: () => void
  onRename: () => void
  onShowInFolder: () => void
}

const SEPARATOR = { type: 'separator' } as const

/** What can be done with one file, as far as it is there. */
export function getFileMenu(
  t: TFunction,
  { isMissing, trashed, origin }: FileItem,
  actions: FileMenuActions,
): CommandMenuExtraItem[] {
  const remove = (label: string): CommandMenuExtraItem => ({
    type: 'item',
    id: 'files.delete',
    label,
    icon: <Trash2Icon aria-hidden />,
    destructive: true,
    onSelect: actions.onDelete,
  })
  if (trashed) {
    return [
      {
        type: 'item',
        id: 'files.restore',
        label: t('files.restore'),
        icon: <RotateCcwIcon aria-hidden />,
        onSelect: actions.onRestore,
      },
      SEPARATOR,
      remove(t('files.permanent_delete')),
    ]
  }
  const removal = remove(t(origin === 'external' ? 'files.remove_from_library' : 'files.delete.label'))
  if (isMissing) return [removal]
  return [
    {
      type: 'item',
      id: 'files.open',
      label: t('files.open'),
      icon: <EyeIcon aria-hidden />,
      onSelect: actions.onOpen,
    },
    {
      type: 'item',
      id: 'files.rename',
      label: t('files.rename'),
      icon: <PencilIcon aria-hidden />,
      shortcutLabel: 'F2',
      onSelect: actions.onRename,
    },
    {
      type: 'item',
      id: 'files.show_in_folder',
      label: t('files.show_in_folder'),
      icon: <FolderClosedIcon aria-hidden />,
      onSelect: actions.onShowInFolder,
    },
    SEPARATOR,
    removal,
  ]
}
