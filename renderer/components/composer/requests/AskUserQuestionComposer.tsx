import { CheckIcon, ChevronLeftIcon, ChevronRightIcon } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'
import type { ToolApprovalAnswer } from '@renderer/components/message-list'
import type { AskUserQuestionItem } from '@renderer/components/message/tools/askUserQuestion'

import { OptionRow } from './OptionRow'
import type { PendingQuestionRequest } from './pendingRequests'
import { RequestFrame } from './RequestFrame'

interface AskUserQuestionComposerProps {
  request: PendingQuestionRequest
  onRespond: (answer: ToolApprovalAnswer) => Promise<unknown>
}

/** Asks what an agent wants to know, one question after the other. */
export function AskUserQuestionComposer({ request, onRespond }: AskUserQuestionComposerProps) {
  const { t } = useTranslation()
  const { approvalId, messageId, input } = request
  const { questions } = input
  const [place, setPlace] = useState(0)
  const [isSubmitting, setIsSubmitting] = useState(false)
  /** The labels that are chosen, by the place of their question. */
  const [chosen, setChosen] = useState<readonly (readonly string[])[]>(() => questions.map(() => []))
  const question = questions[place]!
  const title = useRef<HTMLParagraphElement>(null)
  useLayoutEffect(() => {
    // The answer that was pressed went away with its question.
    if (place > 0 && document.activeElement === document.body) title.current?.focus({ preventScroll: true })
  }, [place])
  const match = { approvalId, messageId }

  const respond = async (answer: ToolApprovalAnswer) => {
    setIsSubmitting(true)
    await onRespond(answer)
    setIsSubmitting(false)
  }
  const submit = (choice = chosen) => {
    const answers = Object.fromEntries(
      questions.map((item, index) => [item.question, choice[index]!.join(', ')]),
    )
    void respond({ match, approved: true, updatedInput: { ...input, answers } })
  }
  const choose = (label: string) => {
    const next = chosen.with(place, toggle(question, chosen[place]!, label))
    setChosen(next)
    if (question.multiSelect || hasPreviews(question)) return
    if (questions.length === 1) submit(next)
    else if (place < questions.length - 1) setPlace(place + 1)
  }
  const preview = question.options.find(({ label }) => chosen[place]!.includes(label))?.preview
  const isComplete = chosen.every((labels) => labels.length > 0)
  return (
    <RequestFrame
      data-ui="chat.ask-user-question"
      title={question.header || t('message.tools.approval.question')}
    >
      <p ref={title} tabIndex={-1} className="px-3 text-base wrap-anywhere outline-none">
        {question.question}
      </p>
      <div className="max-h-[40vh] overflow-y-auto">
        {question.options.map(({ label, description }, index) => {
          const isSelected = chosen[place]!.includes(label)
          return (
            <OptionRow
              key={`${label}-${index}`}
              index={index + 1}
              label={label}
              description={description}
              isSelected={isSelected}
              disabled={isSubmitting}
              mark={
                question.multiSelect && (
                  <span
                    aria-hidden
                    className={cn(
                      'flex size-4 shrink-0 items-center justify-center rounded-sm border',
                      isSelected && 'border-primary bg-primary text-primary-foreground',
                    )}
                  >
                    {isSelected && <CheckIcon size={12} />}
                  </span>
                )
              }
              onSelect={() => choose(label)}
            />
          )
        })}
        {preview && (
          <pre className="mx-3 mt-2 overflow-x-auto rounded-lg bg-muted px-3 py-2 text-xs">{preview}</pre>
        )}
      </div>
      <div className="flex items-center gap-2 px-1 pb-1">
        {questions.length > 1 && (
          <Navigation place={place} count={questions.length} onMove={(step) => setPlace(place + step)} />
        )}
        <div className="flex-1" />
        <Button
          variant="ghost"
          size="sm"
          disabled={isSubmitting}
          onClick={() => void respond({ match, approved: false, reason: t('message.tools.denied') })}
        >
          {t('agent.askUserQuestion.skip')}
        </Button>
        <Button size="sm" disabled={!isComplete || isSubmitting} onClick={() => submit()}>
          {t('common.confirm')}
        </Button>
      </div>
    </RequestFrame>
  )
}

const hasPreviews = ({ options }: AskUserQuestionItem) => options.some(({ preview }) => preview)

function toggle({ multiSelect }: AskUserQuestionItem, labels: readonly string[], label: string): string[] {
  if (!multiSelect) return [label]
  return labels.includes(label) ? labels.filter((other) => other !== label) : [...labels, label]
}

interface NavigationProps {
  place: number
  count: number
  onMove: (step: -1 | 1) => void
}

function Navigation({ place, count, onMove }: NavigationProps) {
  const { t } = useTranslation()
  return (
    <div data-ui="chat.navigation" className="flex items-center gap-1.5">
      <Button variant="outline" size="sm" disabled={place === 0} onClick={() => onMove(-1)}>
        <ChevronLeftIcon aria-hidden />
        {t('agent.askUserQuestion.previous')}
      </Button>
      <Button variant="outline" size="sm" disabled={place === count - 1} onClick={() => onMove(1)}>
        {t('agent.askUserQuestion.next')}
        <ChevronRightIcon aria-hidden />
      </Button>
      <span className="px-1 text-xs text-muted-foreground tabular-nums">
        {place + 1} / {count}
      </span>
    </div>
  )
}
