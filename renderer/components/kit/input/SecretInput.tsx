import { EyeIcon, EyeOffIcon } from 'lucide-react'
import { type ComponentProps, useState } from 'react'

import {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  type InputGroupProps,
} from './InputGroup'

interface SecretInputProps extends Omit<ComponentProps<'input'>, 'size' | 'type'> {
  /** What the eye does, such as "Show API key". */
  showLabel: string
  size?: InputGroupProps['size']
}

/** For what nobody should read over a shoulder, but who types it may want to see. */
export function SecretInput({ showLabel, size, className, ...rest }: SecretInputProps) {
  const [isShown, setIsShown] = useState(false)
  const Icon = isShown ? EyeOffIcon : EyeIcon
  return (
    <InputGroup size={size} className={className}>
      <InputGroupInput autoComplete="off" spellCheck={false} {...rest} type={isShown ? 'text' : 'password'} />
      <InputGroupAddon align="inline-end">
        <InputGroupButton
          size="icon-xs"
          aria-label={showLabel}
          aria-pressed={isShown}
          onClick={() => setIsShown(!isShown)}
        >
          <Icon size={14} aria-hidden />
        </InputGroupButton>
      </InputGroupAddon>
    </InputGroup>
  )
}
