import {
  CopyIcon,
  FileDownIcon,
  PencilIcon,
  PinIcon,
  PinOffIcon,
  SquarePlusIcon,
  Trash2Icon,
} from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { createAction, type ResolvedAction } from '@renderer/components/action-menus'
import { DELETE_KEY, OpenInNewWindowIcon } from '@renderer/components/kit'
import { useMessageMenuConfig } from '@renderer/components/message-list/preferences'
import {
  conversationToMarkdown,
  copyConversation,
  DESTINATION_LABEL_KEYS,
  DESTINATIONS,
  exportConversationTo,
  type ExportedConversation,
  saveConversation,
  saveDocument,
} from '@renderer/conversation/export'
import { telling } from '@renderer/services/tellFailure'

import { useConversationNavigation } from '../../navigation/useConversationNavigation'

/** The ways in which a conversation can be taken elsewhere. */
interface Sharing extends ExportedConversation {
  capture: (action: 'copy' | 'export') => unknown
}

interface ListedConversation {
  id: string
  name: string
  isPinned: boolean
  togglePin: () => Promise<unknown>
  /** Only in a list that has a field for the name. */
  startRename?: () => void
  remove: () => Promise<unknown>
}

/** What every list of conversations offers for a row. A failure is told to the user. */
export function useConversationActions(app: Parameters<typeof useConversationNavigation>[0]) {
  const { t } = useTranslation()
  const exports = useMessageMenuConfig().exportMenuOptions
  const { openConversationTab, openConversationWindow } = useConversationNavigation(app)
  const actionsOf = ({ id, name, isPinned, togglePin, startRename, remove }: ListedConversation) => {
    const Pin = isPinned ? PinOffIcon : PinIcon
    return {
      rename: startRename
        ? [
            createAction({
              id: 'rename',
              label: t('common.rename'),
              icon: <PencilIcon aria-hidden />,
              shortcut: 'F2',
              run: startRename,
            }),
          ]
        : [],
      pin: createAction({
        id: 'pin',
        label: isPinned ? t('chat.topics.unpin') : t('chat.topics.pin'),
        icon: <Pin aria-hidden />,
        run: telling(togglePin),
      }),
      open: [
        createAction({
          id: 'open-tab',
          label: t('common.open_in_new_tab'),
          icon: <SquarePlusIcon aria-hidden />,
          group: 'open',
          run: () => openConversationTab(id, name),
        }),
        createAction({
          id: 'open-window',
          label: t('common.open_in_new_window'),
          icon: <OpenInNewWindowIcon aria-hidden />,
          group: 'open',
          run: () => openConversationWindow(id, name),
        }),
      ] as ResolvedAction[],
      remove: createAction({
        id: 'delete',
        label: t('common.delete'),
        icon: <Trash2Icon aria-hidden />,
        danger: true,
        group: 'danger',
        shortcut: DELETE_KEY,
        run: telling(remove),
      }),
    }
  }
  const exportAsWord = async (sharing: Sharing) => {
    const markdown = await conversationToMarkdown(sharing)
    await saveDocument('export.word.from_markdown', { markdown, fileName: sharing.name })
  }
  /** The settings say which exports are offered. */
  const sharingOf = (sharing: Sharing): ResolvedAction[] => {
    const ways = [
      exports.image &&
        createAction({
          id: 'export.image',
          label: t('chat.topics.export.image'),
          run: () => sharing.capture('export'),
        }),
      exports.markdown &&
        createAction({
          id: 'export.markdown',
          label: t('chat.topics.export.md.label'),
          run: () => saveConversation(sharing),
        }),
      exports.markdown_reason &&
        createAction({
          id: 'export.markdown-reason',
          label: t('chat.topics.export.md.reason'),
          run: () => saveConversation(sharing, true),
        }),
      exports.docx &&
        createAction({
          id: 'export.word',
          label: t('chat.topics.export.word'),
          run: telling(() => exportAsWord(sharing)),
        }),
      ...DESTINATIONS.map(
        (destination) =>
          exports[destination] &&
          createAction({
            id: `export.${destination}`,
            label: t(DESTINATION_LABEL_KEYS[destination]),
            group: 'elsewhere',
            run: telling(() => exportConversationTo(destination, sharing)),
          }),
      ),
    ].filter((way) => way !== false)
    const copy = createAction({
      id: 'copy',
      label: t('chat.topics.copy.title'),
      icon: <CopyIcon aria-hidden />,
      group: 'share',
      children: [
        createAction({
          id: 'copy.image',
          label: t('chat.topics.copy.image'),
          run: () => sharing.capture('copy'),
        }),
        createAction({
          id: 'copy.markdown',
          label: t('chat.topics.copy.markdown'),
          run: () => copyConversation(sharing, 'markdown'),
        }),
        createAction({
          id: 'copy.plain-text',
          label: t('chat.topics.copy.plain_text'),
          run: () => copyConversation(sharing, 'plainText'),
        }),
      ],
    })
    if (ways.length === 0) return [copy]
    const into = createAction({
      id: 'export',
      label: t('chat.topics.export.title'),
      icon: <FileDownIcon aria-hidden />,
      group: 'share',
      children: ways,
    })
    return [copy, into]
  }
  return { actionsOf, sharingOf }
}
