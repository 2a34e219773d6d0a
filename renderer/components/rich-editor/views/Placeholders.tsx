import { CalculatorIcon, ImageIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { fillMathPlaceholder } from '../formulas/requests'
import { fillImagePlaceholder } from '../images/requests'
import { anchorOf } from './anchor'
import type { NodeViewProps } from './portals'

interface PlaceholderBlockProps {
  icon: ReactNode
  message: string
  onClick: () => void
}

function PlaceholderBlock({ icon, message, onClick }: PlaceholderBlockProps) {
  return (
    <button
      type="button"
      data-ui="ui.placeholder-block"
      className="flex min-h-20 w-full items-center justify-center gap-2 rounded-md border border-dashed border-border bg-muted/40 text-sm text-muted-foreground transition-colors hover:border-primary hover:bg-accent"
      onClick={onClick}
    >
      {icon}
      {message}
    </button>
  )
}

export function MathPlaceholderNodeView({ editor, getPos, element }: NodeViewProps) {
  const { t } = useTranslation()
  const fill = () => {
    const position = getPos()
    if (position !== undefined) fillMathPlaceholder(editor, position, anchorOf(element))
  }
  return (
    <PlaceholderBlock
      icon={<CalculatorIcon size={20} />}
      message={t('richEditor.math.placeholder')}
      onClick={fill}
    />
  )
}

export function ImagePlaceholderNodeView({ editor, getPos }: NodeViewProps) {
  const { t } = useTranslation()
  const fill = () => {
    const position = getPos()
    if (position !== undefined) fillImagePlaceholder(editor, position)
  }
  return (
    <PlaceholderBlock
      icon={<ImageIcon size={20} />}
      message={t('richEditor.image.placeholder')}
      onClick={fill}
    />
  )
}
