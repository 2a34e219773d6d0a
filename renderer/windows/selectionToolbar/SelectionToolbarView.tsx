import type { SelectionActionItem } from '@shared/data/preference'
import { CheckIcon, ClipboardCopyIcon, MessageSquareHeartIcon, XIcon } from 'lucide-react'
import type { Ref } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, DynamicSelectionActionIcon } from '@renderer/components/kit'

import logo from '../main/logo.svg'

export interface CopyFeedback {
  status: 'normal' | 'success' | 'fail'
  /** "enter" while the result is shown; anything else while it leaves. */
  animation: 'none' | 'enter' | 'leave'
}

interface ActionIconsProps {
  actionItems: readonly SelectionActionItem[]
  /** Icons alone. */
  isCompact: boolean
  handleAction: (action: SelectionActionItem) => void
  copyIconStatus: CopyFeedback['status']
  copyIconAnimation: CopyFeedback['animation']
}

interface SelectionToolbarViewProps extends ActionIconsProps {
  /** The logo moves the window. */
  draggable?: boolean
  ref?: Ref<HTMLDivElement>
}

export function SelectionToolbarView({ draggable = false, ref, ...actions }: SelectionToolbarViewProps) {
  return (
    <div
      ref={ref}
      data-ui="selection.toolbar"
      className="mt-0.5 mr-[3px] mb-[5px] ml-[3px] flex h-9 w-max items-stretch overflow-hidden rounded-[10px] border bg-popover text-popover-foreground select-none"
    >
      <div className={cn('flex items-center pr-1 pl-2', draggable && '[app-region:drag]')}>
        <img src={logo} alt="" draggable={false} className="size-[22px] rounded-full" />
      </div>
      <div className="flex items-center gap-0.5 pr-1 [app-region:no-drag]">
        <ActionIcons {...actions} />
      </div>
    </div>
  )
}

function ActionIcons({
  actionItems,
  isCompact,
  handleAction,
  copyIconStatus,
  copyIconAnimation,
}: ActionIconsProps) {
  const { t } = useTranslation()
  return actionItems.map((action) => {
    const name = action.isBuiltIn ? t(action.name) : action.name
    return (
      <button
        key={action.id}
        type="button"
        data-ui="selection.toolbar-view"
        aria-label={name}
        title={isCompact ? name : undefined}
        className="flex h-7 cursor-pointer items-center gap-1.5 rounded-md px-2 text-sm transition-colors hover:bg-accent hover:text-primary-text"
        onClick={() => handleAction(action)}
      >
        {action.isBuiltIn && action.id === 'copy' ? (
          <CopyFeedbackIcon status={copyIconStatus} animation={copyIconAnimation} />
        ) : (
          <DynamicSelectionActionIcon
            name={action.icon}
            size={16}
            fallback={<MessageSquareHeartIcon size={16} />}
          />
        )}
        {!isCompact && <span className="max-w-[120px] truncate">{name}</span>}
      </button>
    )
  })
}

const LAYER = 'absolute inset-0 transition-all duration-300'
const GONE = 'scale-0 opacity-0'

function CopyFeedbackIcon({ status, animation }: CopyFeedback) {
  const isResultShown = status !== 'normal' && animation === 'enter'
  return (
    <span className="relative size-4">
      <ClipboardCopyIcon size={16} className={cn(LAYER, isResultShown && GONE)} />
      {status === 'success' && (
        <CheckIcon size={16} className={cn(LAYER, 'text-primary-text', !isResultShown && GONE)} />
      )}
      {status === 'fail' && (
        <XIcon size={16} className={cn(LAYER, 'text-destructive', !isResultShown && GONE)} />
      )}
    </span>
  )
}
