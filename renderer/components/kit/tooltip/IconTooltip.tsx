import {
  CircleQuestionMarkIcon,
  InfoIcon,
  type LucideIcon,
  type LucideProps,
  TriangleAlertIcon,
} from 'lucide-react'

import { Tooltip, type TooltipProps } from './Tooltip'

interface IconTooltipProps extends Omit<TooltipProps, 'children'> {
  icon: LucideIcon
  iconProps?: LucideProps
  ariaLabel?: string
  defaultColor?: string
}

/** A small icon with a tooltip. */
export function IconTooltip({
  icon: Glyph,
  iconProps,
  ariaLabel = 'Icon',
  defaultColor,
  ...tooltip
}: IconTooltipProps) {
  return (
    <Tooltip {...tooltip}>
      <Glyph
        role="img"
        aria-label={ariaLabel}
        {...iconProps}
        size={iconProps?.size ?? 14}
        color={iconProps?.color ?? defaultColor}
      />
    </Tooltip>
  )
}

type NamedTooltipProps = Partial<IconTooltipProps>

export function HelpTooltip(props: NamedTooltipProps) {
  return (
    <IconTooltip
      icon={CircleQuestionMarkIcon}
      ariaLabel="Help"
      defaultColor="var(--muted-foreground)"
      {...props}
    />
  )
}

export function InfoTooltip(props: NamedTooltipProps) {
  return (
    <IconTooltip icon={InfoIcon} ariaLabel="Information" defaultColor="var(--muted-foreground)" {...props} />
  )
}

export function WarnTooltip(props: NamedTooltipProps) {
  return (
    <IconTooltip icon={TriangleAlertIcon} ariaLabel="Warning" defaultColor="var(--warning-text)" {...props} />
  )
}
