import { IpcChannel } from '@shared/ipc/IpcChannel'
import { cloneElement, type HTMLAttributes, type ReactElement, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { copyBy } from '@renderer/components/kit'

import { writeClipboard } from '../markdown/copyMarkdown'
import { extractSelectedText } from './extractSelectedText'
import { getPictureItems } from './pictureItems'
import { copySelection } from './selectionHtml'

type Pressable = ReactElement<HTMLAttributes<HTMLElement> & { 'data-ui'?: string }>

/** The right-click menu of messages: what is selected can be copied as it was written, and a picture be kept. */
export function SelectionContextMenu({ children }: { children: Pressable }) {
  const { t } = useTranslation()
  const [pressed, setPressed] = useState<EventTarget>()
  const getItems = (): CommandMenuExtraItem[] => [...getPictureItems(pressed), ...getTextItems()]
  const getTextItems = (): CommandMenuExtraItem[] => {
    // The press on the item may end the selection.
    const text = extractSelectedText(getSelection())
    if (!/\S/.test(text)) return [] // A double click beside a text selects a line break.
    const copied = new DataTransfer()
    copySelection({ clipboardData: copied, defaultPrevented: false, preventDefault() {} })
    const html = copied.getData('text/html')
    return [
      {
        type: 'item',
        id: 'selection.copy',
        label: t('common.copy'),
        onSelect: () => void copyBy(() => writeClipboard(text, html)),
      },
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
      {cloneElement(children, { onContextMenuCapture: ({ target }) => setPressed(target) })}
    </CommandContextMenu>
  )
}
