import {
  BookOpenIcon,
  BracesIcon,
  FolderIcon,
  LinkIcon,
  type LucideIcon,
  MessageSquareIcon,
  PaperclipIcon,
  QuoteIcon,
  SparklesIcon,
  TerminalIcon,
  XIcon,
} from 'lucide-react'
import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react'

import { cn, Tooltip } from '@renderer/components/kit'
import { FallbackFavicon } from '@renderer/components/links'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerToken } from '../document/composerToken'
import type { ComposerTokenKind } from '../tokenPolicy'

export interface ComposerTokenChipProps {
  token: ComposerToken
  /** In a message that was sent. */
  readOnly?: boolean
  /** The cursor of the editor has it. */
  selected?: boolean
  onRemove?: () => void
  removeLabel?: string
  onMouseDown?: (event: MouseEvent) => void
  className?: string
  maxWidthClassName?: string
  /** In place of the label. */
  children?: ReactNode
}

const KIND_ICONS: Record<ComposerTokenKind, LucideIcon> = {
  skill: SparklesIcon,
  link: LinkIcon,
  file: PaperclipIcon,
  folder: FolderIcon,
  command: TerminalIcon,
  knowledge: BookOpenIcon,
  reference: MessageSquareIcon,
  quote: QuoteIcon,
  promptVariable: BracesIcon,
}

interface ActiveTokenProps extends ComposerTokenChipProps {
  icon?: ReactNode
  colorClassName?: string
  /** Further attributes and handlers of the chip. */
  interactionProps?: ComponentProps<'span'>
}

/** A token as a small picture and its name, in a line of text. */
export function ActiveComposerToken({
  token,
  icon,
  readOnly = false,
  selected = false,
  onRemove,
  removeLabel,
  onMouseDown,
  className,
  maxWidthClassName = 'max-w-[calc(100%-0.5rem)]',
  colorClassName = 'text-primary',
  interactionProps,
  children,
}: ActiveTokenProps) {
  const { kind, label, description, promptText } = token
  const Icon = KIND_ICONS[kind]
  return (
    <span
      data-composer-token-kind={kind}
      data-ui="chat.render-active-composer-token"
      title={kind === 'quote' ? undefined : description || promptText || label}
      onMouseDown={onMouseDown}
      {...interactionProps}
      className={cn(
        'group/token inline-flex items-baseline gap-1 rounded-sm align-baseline select-none',
        maxWidthClassName,
        colorClassName,
        selected && 'underline decoration-primary underline-offset-4',
        readOnly && 'focus-visible:underline',
        className,
      )}
    >
      <InlineTokenIconSlot onRemove={onRemove} removeLabel={removeLabel}>
        {token.icon ? (
          <span aria-hidden>{token.icon}</span>
        ) : (
          (icon ?? <Icon aria-hidden className="size-[1em]" />)
        )}
      </InlineTokenIconSlot>
      {children ?? <span className="truncate">{label}</span>}
    </span>
  )
}

interface IconSlotProps {
  children: ReactNode
  onRemove?: () => void
  removeLabel?: string
}

/** The picture of a chip; where it can be removed, the button for that takes its place under the pointer. */
function InlineTokenIconSlot({ children, onRemove, removeLabel = 'Remove' }: IconSlotProps) {
  const box =
    'relative inline-flex h-[1em] min-w-[1em] shrink-0 translate-y-[0.12em] items-center justify-center'
  if (!onRemove) return <span className={box}>{children}</span>
  return (
    <span className={box}>
      <span className="transition-opacity group-focus-within/token:opacity-0 group-hover/token:opacity-0">
        {children}
      </span>
      <InlineTokenRemoveButton onRemove={onRemove} label={removeLabel} />
    </span>
  )
}

function InlineTokenRemoveButton({ onRemove, label }: { onRemove: () => void; label: string }) {
  return (
    <button
      type="button"
      data-composer-token-remove
      aria-label={label}
      title={label}
      className="pointer-events-none absolute inset-0 flex items-center justify-center opacity-0 transition-opacity group-focus-within/token:pointer-events-auto group-focus-within/token:opacity-100 group-hover/token:pointer-events-auto group-hover/token:opacity-100 focus-visible:opacity-100"
      // The editor would take each of these for itself.
      onMouseDown={(event) => {
        event.preventDefault()
        event.stopPropagation()
      }}
      onKeyDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onRemove()
      }}
    >
      <XIcon aria-hidden className="size-[1em]" />
    </button>
  )
}

// ---- links ----------------------------------------------------------------------------------------------

interface ComposerLink {
  url: string
  hostname: string
  /** The host and its path, as a person would write them. */
  label: string
}

export function parseComposerLink(text: string | undefined): ComposerLink | undefined {
  const url = text?.trim()
  if (!url || /\s/.test(url)) return undefined
  const parsed = URL.parse(url)
  if (!parsed?.hostname || !/^https?:$/.test(parsed.protocol)) return undefined
  const { hostname, pathname } = parsed
  return { url, hostname, label: hostname.replace(/^www\./, '') + pathname.replace(/\/+$/, '') }
}

export function LinkComposerToken(props: ComposerTokenChipProps) {
  const { token, readOnly = false } = props
  const link = parseComposerLink(token.promptText) ?? parseComposerLink(token.description)
  if (!link) return <ActiveComposerToken {...props} />
  const open = (event: MouseEvent | KeyboardEvent) => {
    event.preventDefault()
    event.stopPropagation()
    ipcApi.request('system.shell.open_website', link.url).catch((error: unknown) => tellFailure(error))
  }
  return (
    <ActiveComposerToken
      {...props}
      className={cn('cursor-pointer', props.className)}
      icon={
        readOnly ? (
          <span data-composer-link-favicon className="inline-flex size-[1em]">
            <FallbackFavicon hostname={link.hostname} className="size-[1em]" />
          </span>
        ) : undefined
      }
      interactionProps={{
        role: 'link',
        tabIndex: 0,
        'aria-label': link.url,
        onClick: open,
        onKeyDown: (event) => {
          if (event.key === 'Enter' || event.key === ' ') open(event)
        },
      }}
    >
      <span className="truncate">{link.label}</span>
    </ActiveComposerToken>
  )
}

// ---- folders and quotations -------------------------------------------------------------------------------

/** The tooltip around these takes their width, so that it can't be a part of the line's. */
const CHIP_WIDTH = 'max-w-[18.6em]'

export function FolderComposerToken(props: ComposerTokenChipProps) {
  const { token, readOnly = false } = props
  const path = token.promptText || token.description
  const chip = (
    <ActiveComposerToken
      maxWidthClassName={CHIP_WIDTH}
      {...props}
      colorClassName="text-foreground"
      className={cn(
        'h-[1.6em] items-center rounded-md border bg-card px-1.5 align-middle text-[0.92em]',
        props.selected && 'border-primary no-underline ring-1 ring-primary',
        props.className,
      )}
      interactionProps={{
        title: path ? undefined : token.label,
        ...(readOnly && path && { tabIndex: 0, 'aria-label': token.label }),
      }}
    />
  )
  return path ? <TokenTooltip content={<TokenPathTooltipContent path={path} />}>{chip}</TokenTooltip> : chip
}

const QUOTE_LENGTH = 400

export function QuoteComposerToken(props: ComposerTokenChipProps) {
  const { token, readOnly = false } = props
  const quoted = (token.promptText || token.description || '').replaceAll(/^> ?/gm, '').trim()
  const chip = (
    <ActiveComposerToken
      maxWidthClassName={CHIP_WIDTH}
      {...props}
      className={cn('mr-1.5', props.className)}
      interactionProps={readOnly && quoted ? { tabIndex: 0, 'aria-label': token.label } : undefined}
    />
  )
  if (!quoted) return chip
  const shown = quoted.length > QUOTE_LENGTH ? `${quoted.slice(0, QUOTE_LENGTH)}…` : quoted
  return <TokenTooltip content={<span className="whitespace-pre-wrap">{shown}</span>}>{chip}</TokenTooltip>
}

export const TokenTooltip = ({ content, children }: { content: ReactNode; children: ReactNode }) => (
  <Tooltip content={content} placement="top" sideOffset={6} delay={300} showArrow={false}>
    {children}
  </Tooltip>
)

export function TokenPathTooltipContent({ path, size }: { path: string; size?: string }) {
  return (
    <span
      data-token-path-tooltip
      data-ui="chat.token-path-tooltip-content"
      className="flex items-baseline gap-2"
    >
      <span data-token-path className="break-all">
        {path}
      </span>
      {size && (
        <span data-token-size className="shrink-0 opacity-70">
          {size}
        </span>
      )}
    </span>
  )
}
