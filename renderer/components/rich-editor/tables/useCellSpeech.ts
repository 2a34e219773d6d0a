import type { Editor } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { say } from '@renderer/components/kit'

/** Screen readers say the text of the cell that Tab leads to, and are silent where there is none: they hear which it is. */
export function useCellSpeech(editor: Editor): void {
  const { t } = useTranslation()
  const last = useRef<string>(undefined)
  useEffect(() => {
    const follow = () => {
      const cell = findEmptyCell(editor.state.selection.$head)
      const name = cell && t('richEditor.table_cell', cell)
      if (name && name !== last.current) say(name)
      last.current = name
    }
    editor.on('selectionUpdate', follow)
    return () => void editor.off('selectionUpdate', follow)
  }, [editor, t])
}

function findEmptyCell(place: ResolvedPos): { row: number; column: number } | undefined {
  for (let depth = place.depth; depth > 1; depth -= 1) {
    const node = place.node(depth)
    if (!/^(?:header_)?cell$/.test(node.type.spec['tableRole'] ?? '')) continue
    if (node.textContent) return undefined
    return { row: place.index(depth - 2) + 1, column: place.index(depth - 1) + 1 }
  }
  return undefined
}
