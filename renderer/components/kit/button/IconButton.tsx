import { NormalTooltip } from '../tooltip/Tooltip'
import { Button, type ButtonProps } from './Button'

interface IconButtonProps extends ButtonProps {
  /** Said when pointed at, and to those who can't see the icon. */
  label: string
}

/** A small button that shows by a picture what it does. */
export const IconButton = ({ label, ...rest }: IconButtonProps) => (
  <NormalTooltip content={label} delayDuration={500}>
    <Button variant="ghost" size="icon-sm" aria-label={label} {...rest} />
  </NormalTooltip>
)
