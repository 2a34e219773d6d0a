import { nameOfPath } from '@shared/utils/nameOfPath'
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
import type { RefObject } from 'react'
import { useTranslation } from 'react-i18next'

import type { PreviewHandle } from '@renderer/components/diagrams'
import {
  copyText,
  FilePngIcon,
  FileSvgIcon,
  getExtensionByLanguage,
  toast,
  useTemporaryValue,
} from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

import { type CodeTool, CodeToolbar } from './CodeToolbar'

/** How a code block shows its code: as what it describes, as text, to be changed, or as picture and text side by side. */
export type CodeViewMode = 'special' | 'source' | 'edit' | 'split'

interface CodeToolsProps {
  code: string
  language: string
  fileName?: string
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
  onSave: () => void
  /** Absent for code that can't be run here. */
  onRun?: () => void
}

const DONE = <CheckIcon aria-hidden className="text-success" />

/** Without the mark, Excel shows all letters but the English ones as others. */
const markEncoding = (text: string): string => (/[^\0-\x7f]/.test(text) ? `\uFEFF${text}` : text)

/** The tools of a code block, as its state asks for them. */
export function CodeTools({
  code,
  language,
  fileName,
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
  onSave,
  onRun,
}: CodeToolsProps) {
  const { t } = useTranslation()
  const [isCopied, setIsCopied] = useTemporaryValue(false)
  const [isImageCopied, setIsImageCopied] = useTemporaryValue(false)
  const isSplit = viewMode === 'split'
  const showsPicture = hasSpecialView && (viewMode === 'special' || isSplit)

  const copy = async () => {
    if (await copyText(code, { successMessage: null })) setIsCopied(true)
  }
  const download = async () => {
    const extension = getExtensionByLanguage(language)
    const isTable = extension === '.csv' || extension === '.tsv'
    const name = isTable ? t('message.table.file_name') : `code-${Date.now()}`
    try {
      const ownName = fileName && nameOfPath(fileName)
      // Its last line is whole: "git apply" takes no patch without.
      const lines = code.endsWith('\n') ? code : `${code}\n`
      const content = isTable ? markEncoding(lines) : lines
      if (await window.api.file.save(ownName || `${name}${extension}`, content))
        toast.success(t('message.download.success'))
    } catch (error) {
      tellFailure(error, 'message.download.failed', 'Code could not be saved')
    }
  }
  /** Between the picture or the text and the mode that is meant. */
  const switchView = (mode: 'edit' | 'source', icon: CodeTool['icon'], tooltip: string): CodeTool => ({
    id: mode,
    icon: viewMode === mode ? <EyeIcon aria-hidden /> : icon,
    tooltip: viewMode === mode ? t('preview.label') : tooltip,
    onClick: () => onViewModeChange(viewMode === mode ? 'special' : mode),
  })

  const quick: (CodeTool | false)[] = [
    showsPicture && {
      id: 'copy-image',
      icon: isImageCopied ? DONE : <ImageIcon aria-hidden />,
      tooltip: t('preview.copy.image'),
      onClick: async () => {
        if (await preview.current?.copy()) setIsImageCopied(true)
      },
    },
    viewMode !== 'special' && {
      id: 'wrap',
      icon: isWrapped ? <TextIcon aria-hidden /> : <TextWrapIcon aria-hidden />,
      tooltip: isWrapped ? t('code_block.wrap.off') : t('code_block.wrap.on'),
      onClick: () => onWrap(!isWrapped),
    },
    onRun !== undefined && {
      id: 'run',
      icon: <PlayIcon aria-hidden />,
      tooltip: t('code_block.run'),
      onClick: onRun,
      isDisabled: isStreaming,
    },
    hasSpecialView &&
      !isStreaming &&
      viewMode !== 'edit' && {
        id: 'split-view',
        icon: isSplit ? <SquareIcon aria-hidden /> : <SquareSplitHorizontalIcon aria-hidden />,
        tooltip: isSplit ? t('code_block.split.restore') : t('code_block.split.label'),
        onClick: () => onViewModeChange(isSplit ? 'special' : 'split'),
      },
  ]
  const core: (CodeTool | false)[] = [
    viewMode === 'source' &&
      onFold !== undefined && {
        id: 'expand',
        icon: isFolded ? <ChevronsUpDownIcon aria-hidden /> : <ChevronsDownUpIcon aria-hidden />,
        tooltip: isFolded ? t('code_block.expand') : t('code_block.collapse'),
        onClick: () => onFold(!isFolded),
      },
    viewMode === 'edit' && {
      id: 'save',
      icon: <SaveIcon aria-hidden />,
      tooltip: t('code_block.edit.save.label'),
      onClick: onSave,
    },
    !isSplit &&
      (canEdit && (hasSpecialView || viewMode === 'source')
        ? {
            ...switchView('edit', <SquarePenIcon aria-hidden />, t('code_block.edit.label')),
            isDisabled: isStreaming,
          }
        : hasSpecialView && switchView('source', <CodeIcon aria-hidden />, t('preview.source'))),
    {
      id: 'copy',
      icon: isCopied ? DONE : <CopyIcon aria-hidden />,
      tooltip: t('code_block.copy.source'),
      onClick: copy,
    },
    {
      id: 'download',
      icon: <DownloadIcon aria-hidden />,
      tooltip: t('code_block.download.source'),
      onClick: download,
      children: showsPicture
        ? [
            {
              id: 'download-source',
              icon: <FileCodeIcon aria-hidden size={16} />,
              tooltip: t('code_block.download.source'),
              onClick: download,
            },
            {
              id: 'download-svg',
              icon: <FileSvgIcon aria-hidden />,
              tooltip: t('code_block.download.svg'),
              onClick: () => void preview.current?.download('svg'),
            },
            {
              id: 'download-png',
              icon: <FilePngIcon aria-hidden />,
              tooltip: t('code_block.download.png'),
              onClick: () => void preview.current?.download('png'),
            },
          ]
        : undefined,
    },
  ]
  return (
    <CodeToolbar
      quick={quick.filter((tool) => tool !== false)}
      core={core.filter((tool) => tool !== false)}
    />
  )
}
