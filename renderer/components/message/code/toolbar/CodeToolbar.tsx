import { EllipsisVerticalIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  NormalTooltip,
} from '@renderer/components/kit'

import type { CodeTool } from './toolSpecs'

/** The buttons of a code block. Several quick ones hide until they are asked for. */
export function CodeToolbar({ tools }: { tools: readonly CodeTool[] }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const shown = tools.filter(({ visible }) => !visible || visible())
  if (shown.length === 0) return null
  const quick = shown.filter(({ type }) => type === 'quick')
  const hidesQuick = quick.length > 1
  const more: CodeTool = {
    id: 'more',
    type: 'quick',
    order: 0,
    icon: <EllipsisVerticalIcon aria-hidden />,
    tooltip: t('code_block.more'),
    onClick: () => setIsOpen(!isOpen),
  }
  return (
    <div role="toolbar" data-ui="ui.code-toolbar" className="flex items-center">
      {(isOpen || !hidesQuick) && quick.map((tool) => <CodeToolButton key={tool.id} tool={tool} />)}
      {hidesQuick && <CodeToolButton tool={more} expanded={isOpen} />}
      {shown
        .filter(({ type }) => type === 'core')
        .map((tool) => (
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

export function CodeToolButton({
  tool: { icon, tooltip, onClick, children },
  expanded,
}: CodeToolButtonProps) {
  const { t } = useTranslation()
  const button = (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={tooltip ?? (children && t('code_block.download.source'))}
      aria-expanded={expanded}
      onClick={onClick}
    >
      {icon}
    </Button>
  )
  if (!children) {
    return (
      <NormalTooltip content={tooltip} delayDuration={500}>
        {button}
      </NormalTooltip>
    )
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>{button}</DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {children.map((child) => (
          <DropdownMenuItem key={child.id} onSelect={child.onClick}>
            {child.icon}
            {child.tooltip}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
