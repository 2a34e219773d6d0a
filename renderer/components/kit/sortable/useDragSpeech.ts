import type { DndContextProps, UniqueIdentifier } from '@dnd-kit/core'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

/** What screen readers say of a drag. Rows with `data-drag-id` have the name that stands in them. */
export function useDragSpeech(): DndContextProps['accessibility'] {
  const { t } = useTranslation()
  return useMemo(
    () => ({
      screenReaderInstructions: { draggable: t('common.drag.instructions') },
      announcements: {
        onDragStart: ({ active }) => t('common.drag.start', { name: nameOf(active.id) }),
        onDragOver: ({ active, over }) =>
          over && over.id !== active.id
            ? t('common.drag.over', { name: nameOf(active.id), target: nameOf(over.id) })
            : undefined,
        onDragEnd: ({ active, over }) =>
          over && over.id !== active.id
            ? t('common.drag.end', { name: nameOf(active.id), target: nameOf(over.id) })
            : t('common.drag.cancel', { name: nameOf(active.id) }),
        onDragCancel: ({ active }) => t('common.drag.cancel', { name: nameOf(active.id) }),
      },
    }),
    [t],
  )
}

/** Of several lines the first one that says something. */
function nameOf(id: UniqueIdentifier): string {
  const row = document.querySelector<HTMLElement>(`[data-drag-id="${CSS.escape(String(id))}"]`)
  const lines = row?.innerText.split('\n').map((line) => line.trim()) ?? []
  return lines.find((line) => /\p{L}|\d/u.test(line)) ?? ''
}
