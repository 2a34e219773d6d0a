import {
  ChevronRightIcon,
  FileTextIcon,
  FolderIcon,
  FolderInputIcon,
  FolderOpenIcon,
  FolderSearchIcon,
  PencilIcon,
  SparklesIcon,
  Trash2Icon,
} from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { cn, DELETE_KEY, isDeleteKey, Spinner, toast } from '@renderer/components/kit'
import { telling } from '@renderer/services/tellFailure'

import { useNoteExports } from '../note/useNoteExports'
import type { NotesTreeNode } from '../noteNodes'
import type { NoteDropPosition } from '../useNoteActions'
import { useNotesActions } from '../useNotesPage'
import { NameField } from './NameField'

const INDENT = 14

interface NoteRowProps {
  node: NotesTreeNode
  depth: number
  isExpanded: boolean
  isSelected: boolean
  /** Its name is being written. */
  isEdited: boolean
  isBusy: boolean
  /** A model has just named it. */
  isNewlyNamed: boolean
  /** The id of the row that is being dragged. */
  dragged: string | undefined
  onDrag: (id: string | undefined) => void
  /** The keyboard has left its name, which may have put it elsewhere. */
  onNamed: (node: { id: string }) => void
}

/** Drawn again only when something of it has changed: there may be many. */
export const NoteRow = memo(function NoteRow({
  node,
  depth,
  dragged,
  onDrag,
  onNamed,
  ...state
}: NoteRowProps) {
  const { isExpanded, isSelected, isEdited, isBusy, isNewlyNamed } = state
  const { t } = useTranslation()
  const { edit, endEdit, select, rename, remove, move, writeText, pasteText } = useNotesActions()
  const getMenu = useRowMenu(node)
  const [position, setPosition] = useState<NoteDropPosition>()
  const isFolder = node.type === 'folder'
  const Glyph = isFolder ? (isExpanded ? FolderOpenIcon : FolderIcon) : FileTextIcon
  const indent = { paddingLeft: 6 + depth * INDENT }
  const isLeftByKey = useRef(false)

  if (isEdited) {
    const save = async (name: string) => {
      const next = await rename(node.id, name)
      if (next && next !== node.id && name !== node.name) toast.success(t('common.saved'))
      if (next && isLeftByKey.current) onNamed({ id: next })
      isLeftByKey.current = false
    }
    return (
      <div className="flex h-8 items-center pr-1" style={indent}>
        <NameField
          value={node.name}
          onSave={save}
          onCancel={() => void save(node.name)}
          onDone={() => endEdit(node.id)}
          onKey={(key) => {
            // Who has named a new note wants to write it, and may not wait until the file has its name.
            isLeftByKey.current = key === 'Escape' || isFolder || !writeText(node.id)
          }}
          onPaste={(event) => {
            if (pasteText(node.id, event.clipboardData)) event.preventDefault()
          }}
        />
      </div>
    )
  }
  return (
    <CommandContextMenu location="webcontents.context" getExtraItems={getMenu}>
      <button
        type="button"
        role="treeitem"
        tabIndex={-1}
        data-note={node.id}
        aria-selected={isSelected}
        aria-expanded={isFolder ? isExpanded : undefined}
        aria-level={depth + 1}
        aria-busy={isBusy}
        draggable
        style={indent}
        className={cn(
          'relative flex h-8 w-full items-center gap-1.5 rounded-md pr-2 text-left text-sm -outline-offset-2',
          isSelected ? 'bg-sidebar-accent' : 'hover:bg-sidebar-accent/60',
          position === 'inside' && 'ring-1 ring-primary',
          position === 'before' && 'shadow-[0_-2px_0_var(--primary)]',
          position === 'after' && 'shadow-[0_2px_0_var(--primary)]',
        )}
        onClick={() => select(node)}
        onKeyDown={(event) => {
          if (event.key === 'F2') edit(node.id)
          else if (isDeleteKey(event)) void remove(node)
          else if (isFolder && event.key === (isExpanded ? 'ArrowLeft' : 'ArrowRight')) select(node)
          else return
          event.preventDefault()
        }}
        onDragStart={(event) => {
          event.dataTransfer.effectAllowed = 'move'
          event.dataTransfer.setData('text/plain', node.name)
          onDrag(node.id)
        }}
        onDragEnd={() => onDrag(undefined)}
        onDragOver={(event) => {
          if (!dragged || dragged === node.id) return
          event.preventDefault()
          setPosition(positionOf(event, isFolder))
        }}
        onDragLeave={() => setPosition(undefined)}
        onDrop={(event) => {
          if (!dragged) return
          event.preventDefault()
          event.stopPropagation()
          setPosition(undefined)
          onDrag(undefined)
          if (dragged !== node.id) void move(dragged, node.id, positionOf(event, isFolder))
        }}
      >
        <ChevronRightIcon
          aria-hidden
          size={12}
          className={cn(
            'shrink-0 text-icon transition-transform',
            isExpanded && 'rotate-90',
            !isFolder && 'invisible',
          )}
        />
        {isBusy ? (
          <Spinner className="size-3.75 shrink-0" />
        ) : (
          <Glyph size={15} aria-hidden className="shrink-0 text-icon" />
        )}
        <span
          dir="auto"
          title={node.name}
          className={cn('truncate transition-colors duration-300', isNewlyNamed && 'text-primary')}
        >
          {node.name}
        </span>
      </button>
    </CommandContextMenu>
  )
})

/** The edges of a row mean beside it; the middle of a folder means into it. */
function positionOf(event: React.DragEvent, isFolder: boolean): NoteDropPosition {
  const { top, height } = event.currentTarget.getBoundingClientRect()
  const part = (event.clientY - top) / height
  if (isFolder && part > 0.25 && part < 0.75) return 'inside'
  return part < 0.5 ? 'before' : 'after'
}

function useRowMenu(node: NotesTreeNode): () => CommandMenuExtraItem[] {
  const { t } = useTranslation()
  const { edit, autoRename, move, getMoveTargets, remove } = useNotesActions()
  const { getExportItems } = useNoteExports()
  const isNote = node.type === 'file'
  const getMove = (): CommandMenuExtraItem[] => {
    const targets = getMoveTargets(node)
    if (targets.length === 0) return []
    return [
      {
        type: 'submenu',
        id: 'notes.move',
        label: t('knowledge.context.move'),
        icon: <FolderInputIcon aria-hidden />,
        children: targets.map(({ id, name }) => ({
          type: 'item',
          id: `notes.move.${id ?? ''}`,
          label: name,
          onSelect: () => void move(node.id, id, 'inside'),
        })),
      },
    ]
  }
  return () => [
    {
      type: 'item',
      id: 'notes.rename',
      label: t('common.rename'),
      icon: <PencilIcon aria-hidden />,
      shortcutLabel: 'F2',
      // The menu gives the focus back first.
      onSelect: () => setTimeout(() => edit(node.id)),
    },
    ...(isNote
      ? [
          {
            type: 'item',
            id: 'notes.auto-rename',
            label: t('notes.auto_rename.label'),
            icon: <SparklesIcon aria-hidden />,
            onSelect: () => void autoRename(node),
          } as const,
        ]
      : []),
    ...getMove(),
    {
      type: 'item',
      id: 'notes.show-in-folder',
      label: t('notes.show_in_folder'),
      icon: <FolderSearchIcon aria-hidden />,
      onSelect: () => void telling(() => window.api.file.showInFolder(node.externalPath))(),
    },
    ...(isNote ? getExportItems(node) : []),
    { type: 'separator' },
    {
      type: 'item',
      id: 'notes.delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      shortcutLabel: DELETE_KEY,
      onSelect: () => void remove(node),
    },
  ]
}
