import type { MessagePart } from '@shared/data/message'
import { CopyIcon, PencilIcon, RefreshCwIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import {
  type MessageListItem,
  MessagePartsScopeProvider,
  useMessageListActions,
  useMessageListState,
  useMessageParts,
} from '@renderer/components/message-list'
import { classifyTurn } from '@renderer/services/turnState'

import { useSendKey } from '../composer/useSendKey'
import { CollapsibleUserMessageContent } from './CollapsibleUserMessageContent'
import { MessageBody } from './MessageBody'
import { MessageButton, MessageButtons, VersionSwitch } from './MessageButtons'
import { previewQuestion } from './questionPreview'
import { textOf } from './textOf'

export function Question({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { copyText, editAndResend, regenerateMessage } = useMessageListActions()
  const parts = useMessageParts(message.id)
  const isLast = useMessageListState(({ messages }) => messages.at(-1)?.id === message.id)
  // The turn was stopped before anybody could answer.
  const isUnanswered = useTopicStreamSlice(
    message.topicId,
    (turn) => isLast === true && !classifyTurn(turn?.status).isStreamLive,
  )
  const [isEditing, setIsEditing] = useState(false)
  const text = textOf(parts)

  if (isEditing) {
    return (
      <QuestionEditor
        text={text}
        onCancel={() => setIsEditing(false)}
        onSend={(edited) => {
          setIsEditing(false)
          void editAndResend?.(message.id, replaceText(parts, edited))
        }}
      />
    )
  }
  return (
    <article
      data-message-id={message.id}
      aria-label={t('common.you')}
      className="group/message flex flex-col items-end pt-4"
    >
      <div className="max-w-[85%] rounded-2xl bg-secondary px-4 py-2.5 text-base text-secondary-foreground">
        <QuestionBody message={message} parts={parts} />
      </div>
      <MessageButtons isKept={isUnanswered}>
        <VersionSwitch message={message} />
        <MessageButton label={t('common.copy')} icon={CopyIcon} onClick={() => void copyText?.(text)} />
        <MessageButton label={t('common.edit')} icon={PencilIcon} onClick={() => setIsEditing(true)} />
        {isUnanswered && (
          <MessageButton
            label={t('chat.message.actions.regenerate')}
            icon={RefreshCwIcon}
            onClick={() => void regenerateMessage?.(message.id)}
          />
        )}
      </MessageButtons>
    </article>
  )
}

/** A pasted text must not push its answer out of sight. */
function QuestionBody({ message, parts }: { message: MessageListItem; parts: MessagePart[] }) {
  const preview = useMemo(() => previewQuestion(parts), [parts])
  const [isExpanded, setIsExpanded] = useState(false)
  if (preview === parts) return <MessageBody message={message} />
  return (
    <CollapsibleUserMessageContent isExpanded={isExpanded} onToggle={() => setIsExpanded(!isExpanded)}>
      <MessagePartsScopeProvider messageId={message.id} parts={isExpanded ? parts : preview}>
        <MessageBody message={message} />
      </MessagePartsScopeProvider>
    </CollapsibleUserMessageContent>
  )
}

/** One text in place of all; files and the like stay. */
const replaceText = (parts: readonly MessagePart[], text: string): MessagePart[] => [
  { type: 'text', text },
  ...parts.filter((part) => part.type !== 'text'),
]

interface QuestionEditorProps {
  text: string
  onCancel: () => void
  onSend: (text: string) => void
}

function QuestionEditor({ text, onCancel, onSend }: QuestionEditorProps) {
  const { t } = useTranslation()
  const isSendKey = useSendKey()
  const [draft, setDraft] = useState(text)
  const send = () => (draft.trim() ? onSend(draft.trim()) : undefined)
  return (
    <form
      className="my-4 flex flex-col gap-2 rounded-2xl bg-secondary p-2"
      onSubmit={(event) => {
        event.preventDefault()
        send()
      }}
    >
      <textarea
        autoFocus
        dir="auto"
        aria-label={t('chat.input.editing')}
        className="field-sizing-content max-h-[50vh] resize-none bg-transparent px-2 py-1 text-base outline-none"
        value={draft}
        onFocus={({ currentTarget }) => currentTarget.setSelectionRange(text.length, text.length)}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.nativeEvent.isComposing) onCancel()
          if (!isSendKey(event)) return
          event.preventDefault()
          send()
        }}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onCancel} type="button">
          {t('common.cancel')}
        </Button>
        <Button size="sm" type="submit" disabled={!draft.trim()}>
          {t('chat.input.send')}
        </Button>
      </div>
    </form>
  )
}
