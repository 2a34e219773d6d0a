import { FileDownIcon } from 'lucide-react'
import { createElement } from 'react'
import { useTranslation } from 'react-i18next'

import type { CommandMenuExtraItem } from '@renderer/command'

import { exportNote, NOTE_PLATFORMS, type NotePlatform } from '../exportNote'
import type { NotesTreeNode } from '../noteNodes'

/** The ways out of a note, as one entry of its menu. */
export function useNoteExports() {
  const { t } = useTranslation()
  const getExportItems = (
    node: Pick<NotesTreeNode, 'name' | 'externalPath'>,
    /** What the menu has beside this entry. */
    left?: NotePlatform,
  ): CommandMenuExtraItem[] => {
    const offered = NOTE_PLATFORMS.filter(({ platform }) => platform !== left)
    return [
      {
        type: 'submenu',
        id: 'notes.export',
        label: t('chat.topics.export.title'),
        icon: createElement(FileDownIcon, { 'aria-hidden': true }),
        children: offered.map(({ platform, labelKey }) => ({
          type: 'item',
          id: `notes.export.${platform}`,
          label: t(labelKey),
          onSelect: () => void exportNote({ node, platform }),
        })),
      },
    ]
  }
  return { getExportItems }
}
