import { CopyIcon, SaveIcon, Trash2Icon, XIcon } from 'lucide-react'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import { copyMessages } from '../copyMessages'
import { useMessageListActions, useMessageListReader, useMessageListState } from '../context'
import type { ListViewport } from '../scroll/ListViewport'
import { MessageButton } from '../toolbar/MessageButton'
import { getOrderedSelectedMessageIds } from './useMessageSelection'

interface MultiSelectBarProps {
  conversationId: string
  viewport: ListViewport
}

/** What can be done with several messages at once. */
export function MultiSelectBar(props: MultiSelectBarProps) {
  const selection = useMessageListState((state) => state.selection)
  return selection?.isMultiSelectMode ? (
    <MultiSelectActionPopup {...props} selectedMessageIds={selection.selectedMessageIds} />
  ) : null
}

interface ActionPopupProps extends MultiSelectBarProps {
  selectedMessageIds: readonly string[]
}

function MultiSelectActionPopup({ conversationId, viewport, selectedMessageIds }: ActionPopupProps) {
  const { t } = useTranslation()
  const actions = useMessageListActions()
  const { copyText, saveMessages, deleteMessages, endSelection } = actions
  const readState = useMessageListReader()
  const isTurnActive = useTopicStreamSlice(conversationId, (turn) => classifyTurn(turn?.status).isTurnActive)
  useEffect(() => {
    const leave = (event: KeyboardEvent) => {
      // What lies above, such as a menu, goes first.
      if (event.key === 'Escape' && !event.defaultPrevented) endSelection?.()
    }
    window.addEventListener('keydown', leave)
    return () => window.removeEventListener('keydown', leave)
  }, [endSelection])
  const count = selectedMessageIds.length
  const isEmpty = count === 0

  const readSelected = () => {
    const { messages, partsByMessageId } = readState()
    return getOrderedSelectedMessageIds(selectedMessageIds, messages).flatMap((id) => {
      const message = messages.find((item) => item.id === id)
      return message ? { ...message, parts: partsByMessageId[id] ?? [] } : []
    })
  }
  const remove = async () => {
    const { messages } = readState()
    const ids = getOrderedSelectedMessageIds(selectedMessageIds, messages)
    if (await deleteMessages?.(ids, { asksFirst: true })) endSelection?.()
  }

  return (
    <div
      ref={viewport.passWheelOn}
      role="toolbar"
      data-ui="chat.multi-select-action-popup"
      className="absolute bottom-14 left-1/2 z-10 flex -translate-x-1/2 items-center gap-1 rounded-full border bg-popover py-1 pr-1 pl-4 text-sm whitespace-nowrap shadow-lg"
    >
      <span className="mr-2">{t('common.selectedMessages', { count })}</span>
      {saveMessages && (
        <MessageButton
          icon={SaveIcon}
          label={t('common.save')}
          disabled={isEmpty}
          onClick={() => void saveMessages(readSelected())}
        />
      )}
      {copyText && (
        <MessageButton
          icon={CopyIcon}
          label={t('common.copy')}
          disabled={isEmpty}
          onClick={() => void copyMessages(readSelected(), actions)}
        />
      )}
      {deleteMessages && (
        <MessageButton
          icon={Trash2Icon}
          label={isTurnActive ? t('chat.message.actions.delete_unavailable') : t('common.delete')}
          disabled={isEmpty || isTurnActive}
          onClick={() => void remove()}
        />
      )}
      <MessageButton icon={XIcon} label={t('chat.navigation.close')} onClick={endSelection} />
    </div>
  )
}
