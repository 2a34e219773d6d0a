import { EllipsisVerticalIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
} from '@renderer/components/kit'

/** A button of a code block's toolbar. */
export interface CodeTool {
  id: string
  icon: ReactNode
  tooltip: string
  onClick: () => unknown
  /** Not yet: it keeps its place, so that the others don't move under the pointer. */
  isDisabled?: boolean
  /** Shown as a menu, in place of the click. */
  children?: CodeTool[]
}

/** The buttons of a code block. Several quick ones hide until they are asked for. */
export function CodeToolbar({ quick, core }: Record<'quick' | 'core', readonly CodeTool[]>) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const hidesQuick = quick.length > 1
  const more: CodeTool = {
    id: 'more',
    icon: <EllipsisVerticalIcon aria-hidden />,
    tooltip: t('code_block.more'),
    onClick: () => setIsOpen(!isOpen),
  }
  return (
    <div role="toolbar" data-ui="ui.code-toolbar" className="flex items-center">
      {(isOpen || !hidesQuick) && quick.map((tool) => <CodeToolButton key={tool.id} tool={tool} />)}
      {hidesQuick && <CodeToolButton tool={more} expanded={isOpen} />}
      {core.map((tool) => (
        <CodeToolButton key={tool.id} tool={tool} />
      ))}
    </div>
  )
}

interface CodeToolButtonProps {
  tool: CodeTool
  /** For a button that shows and hides others. */
  expanded?: boolean
}

function CodeToolButton({
  tool: { icon, tooltip, onClick, isDisabled, children },
  expanded,
}: CodeToolButtonProps) {
  if (!children) {
    return (
      <IconButton label={tooltip} aria-expanded={expanded} disabled={isDisabled} onClick={onClick}>
        {icon}
      </IconButton>
    )
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon-sm" aria-label={tooltip} disabled={isDisabled}>
          {icon}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {children.map((child) => (
          <DropdownMenuItem key={child.id} onSelect={() => void child.onClick()}>
            {child.icon}
            {child.tooltip}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
