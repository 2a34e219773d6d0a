import { type RefObject, useState } from 'react'
import { useTranslation } from 'react-i18next'

import type { PreviewHandle } from '@renderer/components/diagrams'
import { getExtensionByLanguage, toast } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

import { CodeToolbar } from './CodeToolbar'
import {
  type CodeViewMode,
  type SourceViewHandle,
  useCopyTool,
  useDownloadTool,
  useExpandTool,
  useRunTool,
  useSaveTool,
  useSplitViewTool,
  useViewSourceTool,
  useWrapTool,
} from './tools'
import type { CodeTool } from './toolSpecs'

const logger = loggerService.withContext('CodeTools')

interface CodeToolsProps {
  code: string
  language: string
  isStreaming: boolean
  canEdit: boolean
  hasSpecialView: boolean
  viewMode: CodeViewMode
  onViewModeChange: (mode: CodeViewMode) => void
  isWrapped: boolean
  onWrap: (isWrapped: boolean) => void
  isFolded: boolean
  /** Absent where the code is short. */
  onFold?: (isFolded: boolean) => void
  preview: RefObject<PreviewHandle | null>
  source: RefObject<SourceViewHandle | null>
  /** Absent for code that can't be run here. */
  onRun?: () => void
}

/** The tools of a code block, as its state asks for them. */
export function CodeTools({
  code,
  language,
  isStreaming,
  canEdit,
  hasSpecialView,
  viewMode,
  onViewModeChange,
  isWrapped,
  onWrap,
  isFolded,
  onFold,
  preview,
  source,
  onRun,
}: CodeToolsProps) {
  const { t } = useTranslation()
  const [tools, setTools] = useState<CodeTool[]>([])
  const showsPicture = hasSpecialView && (viewMode === 'special' || viewMode === 'split')
  const showsText = viewMode !== 'special'
  const pictureTools = { setTools, showPreviewTools: showsPicture, previewRef: preview }

  useCopyTool({
    ...pictureTools,
    onCopySource: async () => {
      try {
        await navigator.clipboard.writeText(code)
        return true
      } catch (error) {
        logger.error('Code could not be copied', error as Error)
        toast.error(t('message.copy.failed'))
        return false
      }
    },
  })
  useDownloadTool({
    ...pictureTools,
    onDownloadSource: async () => {
      try {
        await window.api.file.save(`code-${Date.now()}${getExtensionByLanguage(language)}`, code)
      } catch (error) {
        logger.error('Code could not be saved', error as Error)
        toast.error(t('message.download.failed'))
      }
    },
  })
  useViewSourceTool({ setTools, canEdit, hasSpecialView, isStreaming, viewMode, onViewModeChange })
  useSaveTool({ setTools, enabled: viewMode === 'edit', sourceViewRef: source })
  useSplitViewTool({
    setTools,
    enabled: hasSpecialView && !isStreaming && viewMode !== 'edit',
    viewMode,
    onToggleSplitView: () => onViewModeChange(viewMode === 'split' ? 'special' : 'split'),
  })
  useRunTool({ setTools, enabled: onRun !== undefined, isRunning: false, onRun: () => onRun?.() })
  useExpandTool({
    setTools,
    enabled: viewMode === 'source',
    expanded: !isFolded,
    expandable: onFold !== undefined,
    toggle: () => onFold?.(!isFolded),
  })
  useWrapTool({
    setTools,
    enabled: showsText,
    wrapped: isWrapped,
    wrappable: true,
    toggle: () => onWrap(!isWrapped),
  })
  return <CodeToolbar tools={tools} />
}
