import type { DndContextProps, UniqueIdentifier } from '@dnd-kit/core'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { say } from '../say'

/** Screen reader announcements for dragging. They name an item by the text of its element with `data-drag-id`. */
export function useDragSpeech(): DndContextProps['accessibility'] {
  const { t } = useTranslation()
  return useMemo(
    () => ({
      container: getHiddenPlace(),
      screenReaderInstructions: { draggable: t('common.drag.instructions') },
      announcements: {
        onDragStart: ({ active }) => void say(t('common.drag.start', { name: nameOf(active.id) })),
        onDragOver({ active, over }) {
          if (over && over.id !== active.id)
            say(t('common.drag.over', { name: nameOf(active.id), target: nameOf(over.id) }))
        },
        onDragEnd: ({ active, over }) =>
          void say(
            over && over.id !== active.id
              ? t('common.drag.end', { name: nameOf(active.id), target: nameOf(over.id) })
              : t('common.drag.cancel', { name: nameOf(active.id) }),
          ),
        onDragCancel: ({ active }) => void say(t('common.drag.cancel', { name: nameOf(active.id) })),
      },
    }),
    [t],
  )
}

let hiddenPlace: HTMLElement | undefined

/**
 * Hidden container for the instructions and the live region that dnd-kit adds for each list. Orca would read each live
 * region as a status bar on the way through the page.
 */
function getHiddenPlace(): HTMLElement {
  if (!hiddenPlace?.isConnected) {
    hiddenPlace = document.createElement('div')
    hiddenPlace.hidden = true
    document.body.append(hiddenPlace)
  }
  return hiddenPlace
}

/** Name of a dragged item: its first line with a letter or digit. */
function nameOf(id: UniqueIdentifier): string {
  const row = document.querySelector<HTMLElement>(`[data-drag-id="${CSS.escape(String(id))}"]`)
  const lines = row?.innerText.split('\n').map((line) => line.trim()) ?? []
  return lines.find((line) => /\p{L}|\d/u.test(line)) ?? ''
}
