import type { AgentWorkspace } from '@shared/data/agent'
import { createFilePathHandle } from '@shared/data/file'
import type { ExternalApp } from '@shared/ipc/system'
import { ChevronRightIcon, CodeIcon, ExternalLinkIcon, FolderIcon, FolderOpenIcon } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import {
  actionsToCommandMenuExtraItems,
  createAction,
  runResolvedAction,
} from '@renderer/components/action-menus'
import { FileIcon } from '@renderer/components/file-icon'
import {
  cn,
  DynamicVirtualList,
  isMac,
  isWin,
  SearchInput,
  type VirtualListHandle,
  walkByArrows,
  NoResults,
} from '@renderer/components/kit'
import { flattenTree, type FlatTreeRow, useExpandedState } from '@renderer/components/tree-view'
import { openInEditor, useExternalEditors } from '@renderer/hooks/externalEditors'
import { safeOpen } from '@renderer/services/safeOpen'
import { telling } from '@renderer/services/tellFailure'

import { type FolderContent, FollowedFolder } from './FollowedFolder'
import { type FileNode, useFileSearch } from './useFileSearch'

const ROW_HEIGHT = 30
const LOOK_AGAIN_MS = 3000

interface FileTreeProps {
  workspace: AgentWorkspace
  onOpen: (path: string) => void
}

/** The folder of a session as it changes. Folders are read when they are unfolded. */
export function FileTree({ workspace, onOpen }: FileTreeProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const found = useFileSearch(workspace.path, search)
  const { expandedIds, toggle } = useExpandedState()
  const [contents, setContents] = useState<ReadonlyMap<string, FolderContent>>(() => new Map())
  const note = useCallback(
    (path: string, content: FolderContent) => setContents((known) => new Map(known).set(path, content)),
    [],
  )
  const browsed = useMemo(() => {
    const nodesIn = (folder: string): FileNode[] => {
      const content = contents.get(folder)
      if (!content || content instanceof Error) return []
      return content.map((node) => ({ path: node.path, name: node.basename, isFolder: node.isTreeDir() }))
    }
    return flattenTree(
      nodesIn(workspace.path),
      {
        getId: ({ path }) => path,
        getChildren: ({ path, isFolder }) => (isFolder ? nodesIn(path) : undefined),
      },
      expandedIds,
    )
  }, [contents, workspace.path, expandedIds])
  const top = contents.get(workspace.path)
  const isUnread = top instanceof Error
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    if (!isUnread) return
    // Somebody may have put the folder back, or plugged the disk in again.
    const timer = setInterval(() => setAttempt((last) => last + 1), LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isUnread])
  const rows = found ?? browsed
  const menuOf = useFileMenu()
  const list = useRef<VirtualListHandle>(null)
  /** One press of Tab leads past the whole tree, and back to where the keyboard was. */
  const [reachedId, setReachedId] = useState<string>()
  const reachedIndex = Math.max(
    0,
    rows.findIndex(({ id }) => id === reachedId),
  )
  return (
    <div data-ui="agents.files-panel" className="flex h-full flex-col gap-2">
      <FollowedFolder
        key={attempt}
        path={workspace.path}
        watchMissingRoot={workspace.type === 'system'}
        onChange={note}
      />
      {browsed.map(
        ({ id, node }) =>
          node.isFolder && expandedIds.has(id) && <FollowedFolder key={id} path={id} onChange={note} />,
      )}
      <div className="px-3">
        <SearchInput
          value={search}
          placeholder={t('common.search')}
          onValueChange={setSearch}
          onKeyDown={({ key }) => key === 'ArrowDown' && list.current?.focusRow(0)}
        />
      </div>
      {isUnread && (
        <p className="px-4 text-sm break-words text-destructive">
          {t('agent.session.workspace_status.inaccessible', { path: workspace.path })}
        </p>
      )}
      {top && !isUnread && rows.length === 0 && (
        <p className="px-4 text-sm text-muted-foreground">
          {found ? <NoResults /> : t('agent.right_pane.files_empty')}
        </p>
      )}
      <DynamicVirtualList
        ref={list}
        role="tree"
        aria-label={t('agent.right_pane.tabs.files')}
        list={rows}
        estimateSize={() => ROW_HEIGHT}
        // It must be there also when it is out of sight, or while one of its files is looked at.
        keptIndex={reachedIndex}
        getItemKey={(index) => rows[index]!.id}
        className="min-h-0 flex-1 px-2"
        onKeyDown={(event) => {
          const end = { Home: 0, End: rows.length - 1 }[event.key]
          if (end === undefined) return walkByArrows(event, '[role=treeitem]')
          event.preventDefault()
          list.current?.focusRow(end)
        }}
      >
        {(row, index) => (
          <CommandContextMenu
            location="webcontents.context"
            getExtraItems={() => actionsToCommandMenuExtraItems(menuOf(row.node), runResolvedAction)}
          >
            <FileRow
              row={row}
              isExpanded={row.node.isFolder && (found !== undefined || expandedIds.has(row.id))}
              tabIndex={index === reachedIndex ? 0 : -1}
              onFocus={() => setReachedId(row.id)}
              onPress={() => {
                if (!row.node.isFolder) onOpen(row.id)
                else if (!found) toggle(row.id)
              }}
            />
          </CommandContextMenu>
        )}
      </DynamicVirtualList>
    </div>
  )
}

interface FileRowProps extends React.ComponentProps<'button'> {
  row: FlatTreeRow<FileNode>
  isExpanded: boolean
  onPress: () => void
}

function FileRow({ row: { node, depth }, isExpanded, onPress, ...rest }: FileRowProps) {
  const { path, name, isFolder } = node
  return (
    <button
      type="button"
      role="treeitem"
      aria-level={depth + 1}
      aria-expanded={isFolder ? isExpanded : undefined}
      title={path}
      {...rest}
      className="flex w-full items-center gap-1.5 rounded-md py-1 pr-2 text-left text-sm -outline-offset-2 hover:bg-secondary"
      style={{ paddingLeft: `${depth * 16 + 4}px` }}
      onClick={onPress}
      onKeyDown={(event) => {
        if (!isFolder || event.key !== (isExpanded ? 'ArrowLeft' : 'ArrowRight')) return
        event.preventDefault()
        onPress()
      }}
    >
      <ChevronRightIcon
        aria-hidden
        size={14}
        className={cn('shrink-0 text-icon', isExpanded && 'rotate-90', !isFolder && 'invisible')}
      />
      {isFolder ? (
        <FolderIcon aria-hidden size={16} className="shrink-0 text-icon" />
      ) : (
        <FileIcon name={name} size={16} className="shrink-0 text-icon" />
      )}
      <span className="truncate">{name}</span>
    </button>
  )
}

/** Other programs that can do something with a file. */
function useFileMenu() {
  const { t } = useTranslation()
  const editors = useExternalEditors()
  const manager = isMac ? 'Finder' : isWin ? 'Explorer' : t('agent.preview_pane.file_manager')
  return ({ path, isFolder }: FileNode) => [
    ...(isFolder
      ? [
          createAction({
            id: 'open-file-manager',
            label: manager,
            icon: <FolderOpenIcon aria-hidden />,
            run: telling(() => window.api.file.openPath(path)),
          }),
        ]
      : [
          createAction({
            id: 'open-default-app',
            label: t('agent.preview_pane.default_app'),
            icon: <ExternalLinkIcon aria-hidden />,
            run: telling(() => safeOpen(createFilePathHandle(path))),
          }),
          createAction({
            id: 'show-in-folder',
            label: manager,
            icon: <FolderOpenIcon aria-hidden />,
            run: telling(() => window.api.file.showInFolder(path)),
          }),
        ]),
    ...editors.map((editor: ExternalApp) =>
      createAction({
        id: `open-editor-${editor.id}`,
        label: editor.name,
        icon: <CodeIcon aria-hidden />,
        group: 'editors',
        run: telling(() => openInEditor(editor, path)),
      }),
    ),
  ]
}
