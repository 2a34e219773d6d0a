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
  /** Label of the button that reveals the text, such as "Show API key". */
  showLabel: string
  size?: InputGroupProps['size']
}

/** A password field with a button that reveals the text. */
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
