import type { DndContextProps, UniqueIdentifier } from '@dnd-kit/core'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { say } from '../say'

/** What screen readers say of a drag. Rows with `data-drag-id` have the name that stands in them. */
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
 * For what each list brings along to describe its rows and to say what happens: on the way through a page, Orca would name
 * the latter a status bar, one for every list.
 */
function getHiddenPlace(): HTMLElement {
  if (!hiddenPlace?.isConnected) {
    hiddenPlace = document.createElement('div')
    hiddenPlace.hidden = true
    document.body.append(hiddenPlace)
  }
  return hiddenPlace
}

/** Of several lines the first one that says something. */
function nameOf(id: UniqueIdentifier): string {
  const row = document.querySelector<HTMLElement>(`[data-drag-id="${CSS.escape(String(id))}"]`)
  const lines = row?.innerText.split('\n').map((line) => line.trim()) ?? []
  return lines.find((line) => /\p{L}|\d/u.test(line)) ?? ''
}
