import {
  CheckIcon,
  ChevronsDownUpIcon,
  ChevronsUpDownIcon,
  CodeIcon,
  CopyIcon,
  DownloadIcon,
  EyeIcon,
  FileCodeIcon,
  ImageIcon,
  PlayIcon,
  SaveIcon,
  SquareIcon,
  SquarePenIcon,
  SquareSplitHorizontalIcon,
  TextIcon,
  TextWrapIcon,
} from 'lucide-react'
import { type RefObject, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import type { PreviewHandle } from '@renderer/components/diagrams'
import { FilePngIcon, FileSvgIcon, LoadingIcon, useTemporaryValue } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { type CodeTool, TOOL_SPECS } from './toolSpecs'
import { type SetTools, useTool } from './useToolManager'

/** How a code block shows its code: as what it describes, as text, to be changed, or as picture and text side by side. */
export type CodeViewMode = 'special' | 'source' | 'edit' | 'split'

interface ToolInput {
  setTools?: SetTools
}

interface PreviewToolInput extends ToolInput {
  /** There is a picture to be copied and saved. */
  showPreviewTools?: boolean
  previewRef: RefObject<PreviewHandle | null>
}

const done = <CheckIcon aria-hidden className="text-success" />

export function useCopyTool({
  showPreviewTools,
  previewRef,
  onCopySource,
  setTools,
}: PreviewToolInput & { onCopySource: () => boolean | Promise<boolean> }): void {
  const { t } = useTranslation()
  const [isCopied, setIsCopied] = useTemporaryValue(false)
  const [isImageCopied, setIsImageCopied] = useTemporaryValue(false)
  const copySource = useLatest(onCopySource)
  useTool(
    setTools,
    useMemo(
      () => ({
        ...TOOL_SPECS.copy,
        icon: isCopied ? done : <CopyIcon aria-hidden />,
        tooltip: t('code_block.copy.source'),
        onClick: async () => {
          if (await copySource.current()) setIsCopied(true)
        },
      }),
      [isCopied, setIsCopied, copySource, t],
    ),
  )
  useTool(
    setTools,
    useMemo(
      () =>
        showPreviewTools
          ? {
              ...TOOL_SPECS['copy-image'],
              icon: isImageCopied ? done : <ImageIcon aria-hidden />,
              tooltip: t('preview.copy.image'),
              onClick: async () => {
                if (await previewRef.current?.copy()) setIsImageCopied(true)
              },
            }
          : null,
      [showPreviewTools, isImageCopied, setIsImageCopied, previewRef, t],
    ),
  )
}

export function useDownloadTool({
  showPreviewTools,
  previewRef,
  onDownloadSource,
  setTools,
}: PreviewToolInput & { onDownloadSource: () => void }): void {
  const { t } = useTranslation()
  const downloadSource = useLatest(onDownloadSource)
  const tool = useMemo<CodeTool>(() => {
    const icon = <DownloadIcon aria-hidden />
    const source = { tooltip: t('code_block.download.source'), onClick: () => downloadSource.current() }
    if (!showPreviewTools) return { ...TOOL_SPECS.download, icon, ...source }
    const save = (format: 'svg' | 'png') => () => void previewRef.current?.download(format)
    return {
      ...TOOL_SPECS.download,
      icon,
      children: [
        { ...TOOL_SPECS.download, icon: <FileCodeIcon aria-hidden size={16} />, ...source },
        {
          ...TOOL_SPECS['download-svg'],
          icon: <FileSvgIcon aria-hidden />,
          tooltip: t('code_block.download.svg'),
          onClick: save('svg'),
        },
        {
          ...TOOL_SPECS['download-png'],
          icon: <FilePngIcon aria-hidden />,
          tooltip: t('code_block.download.png'),
          onClick: save('png'),
        },
      ],
    }
  }, [showPreviewTools, previewRef, downloadSource, t])
  useTool(setTools, tool)
}

export function useExpandTool({
  enabled,
  expanded,
  expandable,
  toggle,
  setTools,
}: ToolInput & { enabled: boolean; expanded: boolean; expandable: boolean; toggle: () => void }): void {
  const { t } = useTranslation()
  const act = useLatest(toggle)
  useTool(
    setTools,
    useMemo(
      () =>
        enabled
          ? {
              ...TOOL_SPECS.expand,
              icon: expanded ? <ChevronsDownUpIcon aria-hidden /> : <ChevronsUpDownIcon aria-hidden />,
              tooltip: expanded ? t('code_block.collapse') : t('code_block.expand'),
              visible: () => expandable,
              onClick: () => act.current(),
            }
          : null,
      [enabled, expanded, expandable, act, t],
    ),
  )
}

export function useRunTool({
  enabled,
  isRunning,
  onRun,
  setTools,
}: ToolInput & { enabled: boolean; isRunning: boolean; onRun: () => void }): void {
  const { t } = useTranslation()
  const run = useLatest(onRun)
  useTool(
    setTools,
    useMemo(
      () =>
        enabled
          ? {
              ...TOOL_SPECS.run,
              icon: isRunning ? <LoadingIcon aria-hidden /> : <PlayIcon aria-hidden />,
              tooltip: t('code_block.run'),
              onClick: () => {
                if (!isRunning) run.current()
              },
            }
          : null,
      [enabled, isRunning, run, t],
    ),
  )
}

export interface SourceViewHandle {
  save: () => void
}

export function useSaveTool({
  enabled,
  sourceViewRef,
  setTools,
}: ToolInput & { enabled: boolean; sourceViewRef: RefObject<SourceViewHandle | null> }): void {
  const { t } = useTranslation()
  const [isSaved, setIsSaved] = useTemporaryValue(false)
  useTool(
    setTools,
    useMemo(
      () =>
        enabled
          ? {
              ...TOOL_SPECS.save,
              icon: isSaved ? done : <SaveIcon aria-hidden />,
              tooltip: t('code_block.edit.save.label'),
              onClick: () => {
                sourceViewRef.current?.save()
                setIsSaved(true)
              },
            }
          : null,
      [enabled, isSaved, setIsSaved, sourceViewRef, t],
    ),
  )
}

export function useSplitViewTool({
  enabled,
  viewMode,
  onToggleSplitView,
  setTools,
}: ToolInput & { enabled: boolean; viewMode: CodeViewMode; onToggleSplitView: () => void }): void {
  const { t } = useTranslation()
  const toggle = useLatest(onToggleSplitView)
  const isSplit = viewMode === 'split'
  useTool(
    setTools,
    useMemo(
      () =>
        enabled
          ? {
              ...TOOL_SPECS['split-view'],
              icon: isSplit ? <SquareIcon aria-hidden /> : <SquareSplitHorizontalIcon aria-hidden />,
              tooltip: isSplit ? t('code_block.split.restore') : t('code_block.split.label'),
              onClick: () => toggle.current(),
            }
          : null,
      [enabled, isSplit, toggle, t],
    ),
  )
}

interface ViewSourceInput extends ToolInput {
  canEdit: boolean
  hasSpecialView: boolean
  isStreaming: boolean
  viewMode: CodeViewMode
  onViewModeChange: (mode: CodeViewMode) => void
}

export function useViewSourceTool({
  canEdit,
  hasSpecialView,
  isStreaming,
  viewMode,
  onViewModeChange,
  setTools,
}: ViewSourceInput): void {
  const { t } = useTranslation()
  const change = useLatest(onViewModeChange)
  const tool = useMemo<CodeTool | null>(() => {
    if (viewMode === 'split') return null
    const leadTo = (mode: CodeViewMode) => () => change.current(viewMode === mode ? 'special' : mode)
    if (canEdit && !isStreaming && (hasSpecialView || viewMode === 'source')) {
      const isEditing = viewMode === 'edit'
      return {
        ...TOOL_SPECS.edit,
        icon: isEditing ? <EyeIcon aria-hidden /> : <SquarePenIcon aria-hidden />,
        tooltip: isEditing ? t('preview.label') : t('code_block.edit.label'),
        onClick: leadTo('edit'),
      }
    }
    if (!hasSpecialView) return null
    const isSource = viewMode === 'source'
    return {
      ...TOOL_SPECS['view-source'],
      icon: isSource ? <EyeIcon aria-hidden /> : <CodeIcon aria-hidden />,
      tooltip: isSource ? t('preview.label') : t('preview.source'),
      onClick: leadTo('source'),
    }
  }, [canEdit, hasSpecialView, isStreaming, viewMode, change, t])
  useTool(setTools, tool)
}

export function useWrapTool({
  enabled,
  wrapped,
  wrappable,
  toggle,
  setTools,
}: ToolInput & { enabled: boolean; wrapped: boolean; wrappable: boolean; toggle: () => void }): void {
  const { t } = useTranslation()
  const act = useLatest(toggle)
  useTool(
    setTools,
    useMemo(
      () =>
        enabled
          ? {
              ...TOOL_SPECS.wrap,
              icon: wrapped ? <TextIcon aria-hidden /> : <TextWrapIcon aria-hidden />,
              tooltip: wrapped ? t('code_block.wrap.off') : t('code_block.wrap.on'),
              visible: () => wrappable,
              onClick: () => act.current(),
            }
          : null,
      [enabled, wrapped, wrappable, act, t],
    ),
  )
}
