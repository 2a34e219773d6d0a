import type { AgentWorkspace } from '@shared/data/agent'
import { createFilePathHandle, type TreeDirRoot, type TreeNode } from '@shared/data/file'
import { ArrowLeftIcon, ChevronRightIcon, ExternalLinkIcon, FolderIcon } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FileIcon } from '@renderer/components/file-icon'
import { FilePreview } from '@renderer/components/file-preview'
import { Button, cn, DynamicVirtualList, SearchInput, toast } from '@renderer/components/kit'
import { flattenTree, useExpandedState } from '@renderer/components/tree-view'
import { useDirectoryTree } from '@renderer/hooks/directoryTree'
import { formatErrorMessage } from '@renderer/services/errors'
import { safeOpen } from '@renderer/services/safeOpen'

interface FilesPanelProps {
  workspace: AgentWorkspace
  /** The one that is looked at. */
  file: string | undefined
  onFileChange: (path: string | undefined) => void
}

/** The folder of a session as it changes. */
export function FilesPanel({ workspace, file, onFileChange }: FilesPanelProps) {
  const { root, version, error } = useDirectoryTree(workspace.path, {
    withStats: true,
    watchMissingRoot: workspace.type === 'system',
  })
  if (file !== undefined) {
    const path = file.replaceAll('\\', '/')
    // A file that the agent writes again is shown anew.
    const changedAt = root && findNode(root, path)?.stats?.mtime
    return <OpenFile path={file} refreshKey={changedAt} onClose={() => onFileChange(undefined)} />
  }
  if (error) return <p className="px-4 text-sm text-destructive">{formatErrorMessage(error)}</p>
  return root ? <FileTree root={root} version={version} onOpen={onFileChange} /> : null
}

function findNode(root: TreeDirRoot, path: string): TreeNode | undefined {
  if (!path.startsWith(`${root.path}/`)) return undefined
  return path
    .slice(root.path.length + 1)
    .split('/')
    .reduce<TreeNode | undefined>(
      (node, name) => (node?.isTreeDir() ? node.children.get(name) : undefined),
      root,
    )
}

interface OpenFileProps {
  path: string
  refreshKey?: number
  onClose: () => void
}

function OpenFile({ path, refreshKey, onClose }: OpenFileProps) {
  const { t } = useTranslation()
  return (
    <FilePreview
      filePath={path}
      refreshKey={refreshKey}
      header={
        <span className="flex min-w-0 flex-1 items-center gap-1 text-sm">
          <Button variant="ghost" size="icon-sm" aria-label={t('common.back')} onClick={onClose}>
            <ArrowLeftIcon />
          </Button>
          <span className="min-w-0 flex-1 truncate" title={path}>
            {path.split(/[\\/]/).at(-1)}
          </span>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={t('agent.preview_pane.default_app')}
            title={t('agent.preview_pane.default_app')}
            onClick={() => {
              safeOpen(createFilePathHandle(path)).catch((error: unknown) =>
                toast.error(formatErrorMessage(error)),
              )
            }}
          >
            <ExternalLinkIcon />
          </Button>
        </span>
      }
    />
  )
}

const ROW_HEIGHT = 30

const childrenOf = (node: TreeNode): readonly TreeNode[] | undefined =>
  node.isTreeDir()
    ? [...node.children.values()].toSorted(
        (a, b) =>
          Number(b.isTreeDir()) - Number(a.isTreeDir()) ||
          a.basename.localeCompare(b.basename, undefined, { numeric: true }),
      )
    : undefined
const adapter = { getId: ({ path }: TreeNode) => path, getChildren: childrenOf }

interface FileTreeProps {
  root: TreeDirRoot
  version: number
  onOpen: (path: string) => void
}

function FileTree({ root, version, onOpen }: FileTreeProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const query = useDeferredValue(search.trim().toLowerCase())
  const { expandedIds, toggle } = useExpandedState()
  const rows = useMemo(() => {
    if (!query) return flattenTree(childrenOf(root) ?? [], adapter, expandedIds)
    const found: { id: string; node: TreeNode; depth: number }[] = []
    root.walk((node) => {
      const isFound = node !== root && node.basename.toLowerCase().includes(query)
      if (isFound) found.push({ id: node.path, node, depth: 0 })
    })
    return found
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- The tree changes in place; `version` tells when.
  }, [root, version, query, expandedIds])
  return (
    <div data-ui="agents.files-panel" className="flex h-full flex-col gap-2">
      <div className="px-3">
        <SearchInput
          value={search}
          aria-label={t('common.search')}
          placeholder={t('common.search')}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      {rows.length === 0 && (
        <p className="px-4 text-sm text-muted-foreground">
          {t(query ? 'common.no_results' : 'agent.right_pane.files_empty')}
        </p>
      )}
      <DynamicVirtualList
        role="tree"
        aria-label={t('agent.right_pane.tabs.files')}
        list={rows}
        estimateSize={() => ROW_HEIGHT}
        getItemKey={(index) => rows[index]!.id}
        className="min-h-0 flex-1 px-2"
      >
        {({ id, node, depth }) => {
          const isFolder = node.isTreeDir()
          const isExpanded = expandedIds.has(id)
          return (
            <button
              type="button"
              role="treeitem"
              aria-level={depth + 1}
              aria-expanded={isFolder ? isExpanded : undefined}
              title={node.path}
              className="flex w-full items-center gap-1.5 rounded-md py-1 pr-2 text-left text-sm hover:bg-secondary"
              style={{ paddingLeft: `${depth * 16 + 4}px` }}
              onClick={() => (isFolder ? toggle(id) : onOpen(node.path))}
            >
              <ChevronRightIcon
                aria-hidden
                size={14}
                className={cn('shrink-0 text-icon', isExpanded && 'rotate-90', !isFolder && 'invisible')}
              />
              {isFolder ? (
                <FolderIcon aria-hidden size={16} className="shrink-0 text-icon" />
              ) : (
                <FileIcon name={node.basename} size={16} className="shrink-0 text-icon" />
              )}
              <span className="truncate">{node.basename}</span>
            </button>
          )
        }}
      </DynamicVirtualList>
    </div>
  )
}
