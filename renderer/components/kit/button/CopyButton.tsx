import { CheckIcon, CopyIcon } from 'lucide-react'
import type { ComponentProps, CSSProperties, MouseEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import { copyBy } from '../copyText'
import { useTemporaryValue } from '../hooks/useTemporaryValue'
import { Tooltip } from '../tooltip/Tooltip'
import { mergeUiProps } from '../uiProps'

interface CopyButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'color'> {
  textToCopy: string
  /** Writes to the clipboard, for callers that copy other formats beside plain text. */
  write?: (text: string) => Promise<void>
  tooltip?: string
  /** Text after the icon. */
  label?: string
  color?: string
  hoverColor?: string
  size?: number
  /** "icon" turns the icon into a check mark for a moment instead of showing a toast. */
  successFeedback?: 'toast' | 'icon'
}

export function CopyButton({
  textToCopy,
  write = (text) => navigator.clipboard.writeText(text),
  tooltip,
  label,
  color = 'var(--muted-foreground)',
  hoverColor = 'var(--primary-text)',
  size = 14,
  successFeedback = 'toast',
  onClick,
  type = 'button',
  className,
  style,
  ...rest
}: CopyButtonProps) {
  const { t } = useTranslation()
  const [isCopied, setIsCopied] = useTemporaryValue(false)

  const copy = async (event: MouseEvent<HTMLButtonElement>) => {
    onClick?.(event)
    if (event.defaultPrevented) return
    const showsIcon = successFeedback === 'icon'
    const isDone = await copyBy(() => write(textToCopy), { successMessage: showsIcon ? null : undefined })
    if (isDone && showsIcon) setIsCopied(true)
  }

  const Glyph = isCopied ? CheckIcon : CopyIcon
  const button = (
    <button
      type={type}
      aria-label={tooltip ?? t('common.copy')}
      className={cn(
        'inline-flex min-h-6 min-w-6 cursor-pointer items-center justify-center gap-1 rounded-md px-1 transition-colors',
        'text-(--copy-button-color) hover:text-(--copy-button-hover-color)',
        'disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...mergeUiProps(rest, 'ui.copy-button')}
      style={
        {
          ...style,
          '--copy-button-color': color,
          '--copy-button-hover-color': hoverColor,
        } as CSSProperties
      }
      onClick={copy}
    >
      <Glyph size={size} aria-hidden className={cn('copy-icon', isCopied && 'text-success')} />
      {label && <span style={{ fontSize: size }}>{label}</span>}
    </button>
  )
  return tooltip ? <Tooltip content={tooltip}>{button}</Tooltip> : button
}
