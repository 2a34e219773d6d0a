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
  const [pressed, setPressed] = useState<{ target: EventTarget; selected?: Selected }>()
  const getItems = (): CommandMenuExtraItem[] => [...getPictureItems(pressed?.target), ...getTextItems()]
  const getTextItems = (): CommandMenuExtraItem[] => {
    if (!pressed?.selected) return []
    const { text, copied, html } = pressed.selected
    return [
      {
        type: 'item',
        id: 'selection.copy',
        label: t('common.copy'),
        onSelect: () => void copyBy(() => writeClipboard(copied, html)),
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
        onContextMenuCapture: ({ target }) => setPressed({ target, selected: readSelection() }),
      })}
    </CommandContextMenu>
  )
}

interface Selected {
  text: string
  copied: string
  html: string
}

function readSelection(): Selected | undefined {
  const selection = getSelection()
  if (!selection || !/\S/.test(selection.toString())) return undefined // A double click beside a text selects a line break.
  const clipboardData = new DataTransfer()
  const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
  // As by keys: the list of messages first draws what is selected and out of sight.
  selection.anchorNode!.dispatchEvent(event)
  copySelection(event)
  const text = extractSelectedText(selection)
  return {
    text,
    copied: clipboardData.getData('text/plain') || text,
    html: clipboardData.getData('text/html'),
  }
}
