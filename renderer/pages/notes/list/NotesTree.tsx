import { type FocusEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  DynamicVirtualList,
  leaveBackwards,
  type VirtualListHandle,
  walkByArrows,
} from '@renderer/components/kit'
import { flattenTree } from '@renderer/components/tree-view'
import { formatErrorMessage } from '@renderer/services/errors'

import { type NotesTreeNode, showNewNode } from '../noteNodes'
import { useNotesActions, useNotesList, useNotesPage } from '../useNotesPage'
import { NoteRow } from './NoteRow'

const ROW_HEIGHT = 32
const ADAPTER = {
  getId: (node: NotesTreeNode) => node.id,
  getChildren: (node: NotesTreeNode) => node.children,
}

export function NotesTree() {
  const { t } = useTranslation()
  const { folder, nodes, error, isLoading } = useNotesPage()
  const { expandedIds, selectedId, editingId, newNode, busyIds, newlyNamedIds } = useNotesList()
  const { move } = useNotesActions()
  const rows = useMemo(
    () => flattenTree(newNode ? showNewNode(nodes, folder, newNode) : nodes, ADAPTER, expandedIds),
    [folder, nodes, newNode, expandedIds],
  )
  const list = useRef<VirtualListHandle>(null)
  const [dragged, setDragged] = useState<string>()

  /** A new note may stand where nobody looks. */
  const wantedId = newNode?.id ?? selectedId
  const wantedIndex = rows.findIndex(({ id }) => id === wantedId)
  const shown = useRef<string>(undefined)
  useEffect(() => {
    if (wantedIndex === -1 || shown.current === wantedId) return
    shown.current = wantedId
    list.current?.scrollToIndex(wantedIndex, { align: 'auto' })
  }, [wantedIndex, wantedId])

  const [named, setNamed] = useState<{ id: string }>()
  const namedIndex = rows.findIndex(({ id }) => id === named?.id)
  const followed = useRef(named)
  useEffect(() => {
    if (namedIndex === -1 || followed.current === named) return
    followed.current = named
    const focused = document.activeElement
    if (focused === document.body || focused?.closest('[role=tree]')) list.current?.focusRow(namedIndex)
  }, [namedIndex, named])

  /** One press of Tab leads past the whole tree; the arrow keys walk through it. */
  const reachedId = useRef<string>(undefined)
  const focusReached = ({ target, currentTarget }: FocusEvent<HTMLElement>) => {
    // Who has named a new note goes on there, and not at the one before.
    if (newNode) reachedId.current = undefined
    else if (target !== currentTarget) reachedId.current = target.dataset['note'] ?? reachedId.current
    else if (target.matches(':focus-visible')) {
      const drawn = [...target.querySelectorAll<HTMLElement>('[data-note]')]
      const ids = [reachedId.current, selectedId]
      const row =
        ids.flatMap((id) => drawn.find(({ dataset }) => dataset['note'] === id) ?? [])[0] ?? drawn[0]
      row?.focus()
    }
  }

  // A new note gets its name, whether the others are there yet or not.
  if (error && !newNode) {
    return (
      <p role="alert" className="px-4.5 py-6 text-sm text-muted-foreground">
        {formatErrorMessage(error)}
      </p>
    )
  }
  if (isLoading && !newNode) {
    return <p className="py-6 text-center text-sm text-muted-foreground">{t('common.loading')}</p>
  }
  return (
    <div
      role="tree"
      tabIndex={0}
      aria-label={t('title.notes')}
      className="min-h-0 flex-1"
      onFocus={focusReached}
      onKeyDown={(event) => {
        leaveBackwards(event)
        const end = { Home: 0, End: rows.length - 1 }[event.key]
        if (end === undefined) return walkByArrows(event, '[role=treeitem]')
        event.preventDefault()
        list.current?.focusRow(end)
      }}
      onDragOver={(event) => dragged && event.preventDefault()}
      onDrop={(event) => {
        if (!dragged) return
        event.preventDefault()
        // Beside all rows: to the top.
        void move(dragged, undefined, 'inside')
        setDragged(undefined)
      }}
    >
      <DynamicVirtualList
        ref={list}
        list={rows}
        estimateSize={() => ROW_HEIGHT}
        // Where the keyboard goes on must be there also when it is out of sight.
        keptIndex={editingId ? rows.findIndex(({ id }) => id === editingId) : wantedIndex}
        getItemKey={(index) => rows[index]!.id}
        className="px-2.5 pb-2.5"
      >
        {({ node, depth }) => (
          <NoteRow
            node={node}
            depth={depth}
            isExpanded={expandedIds.has(node.id)}
            isSelected={node.id === selectedId}
            isEdited={node.id === editingId}
            isBusy={busyIds.has(node.id)}
            isNewlyNamed={newlyNamedIds.has(node.id)}
            dragged={dragged}
            onDrag={setDragged}
            onNamed={setNamed}
          />
        )}
      </DynamicVirtualList>
    </div>
  )
}
