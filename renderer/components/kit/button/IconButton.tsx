import { NormalTooltip } from '../tooltip/Tooltip'
import { Button, type ButtonProps } from './Button'

interface IconButtonProps extends ButtonProps {
  /** Tooltip of the button, and its name for screen readers. */
  label: string
}

/** A small button with an icon instead of a text. */
export const IconButton = ({ label, ...rest }: IconButtonProps) => (
  <NormalTooltip content={label} delayDuration={500}>
    <Button variant="ghost" size="icon-sm" aria-label={label} {...rest} />
  </NormalTooltip>
)
