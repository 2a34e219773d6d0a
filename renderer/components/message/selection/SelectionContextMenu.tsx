import { IpcChannel } from '@shared/ipc/IpcChannel'
import { cloneElement, type HTMLAttributes, type ReactElement, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { copyBy } from '@renderer/components/kit'

import { writeClipboard } from '../markdown/copyMarkdown'
import { getPictureItems } from './pictureItems'

type Pressable = ReactElement<HTMLAttributes<HTMLElement> & { 'data-ui'?: string }>

/** The right-click menu of messages: what is selected can be copied as it was written, and a picture be kept. */
export function SelectionContextMenu({ children }: { children: Pressable }) {
  const { t } = useTranslation()
  const [pressed, setPressed] = useState<{ target: EventTarget; copied: DataTransfer }>()
  const getItems = (): CommandMenuExtraItem[] => [...getPictureItems(pressed?.target), ...getTextItems()]
  const getTextItems = (): CommandMenuExtraItem[] => {
    const text = pressed?.copied.getData('text/plain') ?? ''
    if (!text.trim()) return [] // A double click beside a text selects a line break.
    const html = pressed!.copied.getData('text/html')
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
      {cloneElement(children, {
        // The press on the item may end the selection.
        onContextMenuCapture: ({ target }) => setPressed({ target, copied: readSelection() }),
      })}
    </CommandContextMenu>
  )
}

/** As by keys: the list of messages draws what is selected and out of sight, and code gives its own lines. */
function readSelection(): DataTransfer {
  const clipboardData = new DataTransfer()
  const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
  getSelection()?.anchorNode?.dispatchEvent(event)
  return clipboardData
}
