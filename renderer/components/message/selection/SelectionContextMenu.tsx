import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { ReactElement } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { copyText } from '@renderer/components/kit'

import { extractSelectedText } from './extractSelectedText'

/** The right-click menu of texts in messages: what is selected can be copied as it was written. */
export function SelectionContextMenu({ children }: { children: ReactElement<{ 'data-ui'?: string }> }) {
  const { t } = useTranslation()
  const getItems = (): CommandMenuExtraItem[] => {
    // The press on the item may end the selection.
    const text = extractSelectedText(getSelection())
    if (!/\S/.test(text)) return [] // A double click beside a text selects a line break.
    return [
      { type: 'item', id: 'selection.copy', label: t('common.copy'), onSelect: () => void copyText(text) },
      {
        type: 'item',
        id: 'selection.quote',
        label: t('chat.message.quote'),
        // Other windows quote into the main one as well.
        onSelect: () => window.runtime.ipc.send(IpcChannel.App_QuoteToMain, text),
      },
    ]
  }
  return (
    <CommandContextMenu location="chat.message.context" getExtraItems={getItems}>
      {children}
    </CommandContextMenu>
  )
}
