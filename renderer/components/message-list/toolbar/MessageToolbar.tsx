import { EllipsisIcon, SendIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'
import { cn } from '@renderer/components/kit'
import { useHasBeenIdle } from '@renderer/components/message/code/useHasBeenIdle'

import { useMessageListActions, useMessageListState, useMessageParts } from '../context'
import { defaultMessageMenuConfig } from '../preferences'
import { textOf } from '../textOf'
import type { MessageListItem } from '../types'
import { useIsAnswerable } from '../useIsAnswerable'
import {
  copyAction,
  editAction,
  MENU_ACTIONS,
  type MessageAction,
  type MessageActionContext,
  otherModelAction,
  regenerateAction,
} from './messageActions'
import { MessageButton } from './MessageButton'
import { TranslateButton } from './TranslateButton'
import { VersionSwitch } from './VersionSwitch'

/** Of a message: seen while the pointer or the keyboard is there. */
export const SEEN_AT_HAND =
  'transition-opacity [@media(hover:hover)]:opacity-0 group-focus-within/message:opacity-100 group-hover/message:opacity-100 has-data-[state=open]:opacity-100'

interface MessageToolbarProps {
  message: MessageListItem
  /** Stands there also without the pointer. */
  isKept?: boolean
  /** Nobody has answered this question. */
  isUnanswered?: boolean
  /** Behind the buttons. */
  children?: ReactNode
}

/** What can be done with a message; seen while the pointer or the keyboard is there. */
export function MessageToolbar(props: MessageToolbarProps) {
  // The buttons of a short message cost more than the message, and who scrolls past needs none of them.
  return useHasBeenIdle() ? <Toolbar {...props} /> : <div className="h-8" />
}

function Toolbar({ message, isKept = false, isUnanswered = false, children }: MessageToolbarProps) {
  const { t } = useTranslation()
  const actions = useMessageListActions()
  const parts = useMessageParts(message.id)
  const menuConfig = useMessageListState((state) => state.menuConfig) ?? defaultMessageMenuConfig
  const isAnswerable = useIsAnswerable(message)
  const context: MessageActionContext = {
    actions,
    message,
    parts,
    text: textOf(parts),
    menuConfig,
    isAnswerable,
    t,
  }
  const isQuestion = message.role === 'user'
  const button = (action: MessageAction) =>
    action.isOffered(context) && (
      <MessageButton icon={action.icon} label={action.label(t)} onClick={() => void action.run(context)} />
    )
  return (
    <div
      data-ui="chat.message-toolbar"
      className={cn('-mx-1.5 flex h-8 items-center gap-0.5 select-none', !isKept && SEEN_AT_HAND)}
    >
      {isQuestion && <VersionSwitch message={message} />}
      {button(copyAction)}
      {isQuestion && button(editAction)}
      {(!isQuestion || isUnanswered) && button(regenerateAction)}
      {otherModelAction.isOffered(context) &&
        actions.renderRegenerateModelPicker?.({
          message,
          messageParts: parts,
          trigger: <MessageButton icon={otherModelAction.icon} label={otherModelAction.label(t)} />,
        })}
      {!isQuestion && <TranslateButton context={context} />}
      <MoreButton context={context} />
      {!isQuestion && <VersionSwitch message={message} />}
      {children}
    </div>
  )
}

function MoreButton({ context }: { context: MessageActionContext }) {
  // They stay: the menu isn't empty while it fades.
  const [hasOpened, setHasOpened] = useState(false)
  const offered = MENU_ACTIONS.filter((action) => action.isOffered(context))
  if (offered.length === 0) return null
  return (
    <CommandPopupMenu
      location="webcontents.context"
      extraItems={hasOpened ? toMenuItems(offered, context) : NO_ITEMS}
      deferActionsUntilClosed
      side="top"
      align="end"
      onOpenChange={() => setHasOpened(true)}
    >
      <MessageButton icon={EllipsisIcon} label={context.t('common.more')} />
    </CommandPopupMenu>
  )
}

const NO_ITEMS: CommandMenuExtraItem[] = []

function toMenuItems(
  offered: readonly MessageAction[],
  context: MessageActionContext,
): CommandMenuExtraItem[] {
  const folded = offered.filter(({ isFolded }) => isFolded)
  return offered.flatMap((action, index): CommandMenuExtraItem[] => {
    if (action.isFolded) {
      if (action !== folded[0]) return []
      const children = toMenuItems(
        folded.map((each) => ({ ...each, isFolded: false })),
        context,
      )
      const label = context.t('chat.topics.export.elsewhere')
      return [{ type: 'submenu', id: 'message.export', label, icon: <SendIcon aria-hidden />, children }]
    }
    const { id, icon: Glyph, label, group, isDangerous } = action
    const obstacle = action.findObstacle?.(context)
    const item: CommandMenuExtraItem = {
      type: 'item',
      id,
      label: label(context.t),
      icon: <Glyph aria-hidden />,
      destructive: isDangerous,
      enabled: obstacle === undefined,
      description: obstacle,
      onSelect: () => void action.run(context),
    }
    return index > 0 && offered[index - 1]!.group !== group ? [{ type: 'separator' }, item] : [item]
  })
}
