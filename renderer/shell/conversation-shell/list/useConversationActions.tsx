import { PencilIcon, PinIcon, PinOffIcon, SquarePlusIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { OpenInNewWindowIcon, toast } from '@renderer/components/kit'
import { createAction, type ResolvedAction } from '@renderer/components/resource-actions'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { useConversationNavigation } from '../../navigation/useConversationNavigation'

interface ListedConversation {
  id: string
  name: string
  isPinned: boolean
  togglePin: () => Promise<unknown>
  /** Only in a list that has a field for the name. */
  startRename?: () => void
  remove: () => Promise<unknown>
}

/** What every list of conversations offers for a row, and the way to run more of it. A failure is told to the user. */
export function useConversationActions(app: Parameters<typeof useConversationNavigation>[0]) {
  const { t } = useTranslation()
  const { openConversationTab, openConversationWindow } = useConversationNavigation(app)
  const telling = (work: () => Promise<unknown>) => () =>
    void work().catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed'))),
    )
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
        shortcut: 'Del',
        run: telling(remove),
      }),
    }
  }
  return { actionsOf, telling }
}
