import { FileDownIcon } from 'lucide-react'
import { createElement } from 'react'
import { useTranslation } from 'react-i18next'

import type { CommandMenuExtraItem } from '@renderer/command'

import { exportNote, NOTE_PLATFORMS } from '../exportNote'
import type { NotesTreeNode } from '../noteNodes'

/** The ways out of a note, as one entry of its menu. */
export function useNoteExports() {
  const { t } = useTranslation()
  const getExportItems = (node: Pick<NotesTreeNode, 'name' | 'externalPath'>): CommandMenuExtraItem[] => [
    {
      type: 'submenu',
      id: 'notes.export',
      label: t('chat.topics.export.title'),
      icon: createElement(FileDownIcon, { 'aria-hidden': true }),
      children: NOTE_PLATFORMS.map(({ platform, labelKey }) => ({
        type: 'item',
        id: `notes.export.${platform}`,
        label: t(labelKey),
        onSelect: () => void exportNote({ node, platform }),
      })),
    },
  ]
  return { getExportItems }
}
