import { CheckIcon, ChevronLeftIcon, ChevronRightIcon } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, Input } from '@renderer/components/kit'
import type { ToolApprovalAnswer } from '@renderer/components/message-list'
import type { AskUserQuestionItem } from '@renderer/components/message/tools/askUserQuestion'

import { OptionRow } from './OptionRow'
import type { PendingQuestionRequest } from './pendingRequests'
import {
  chooseOption,
  forgetAnswers,
  keepAnswers,
  type QuestionAnswer,
  readAnswers,
  toAnswerText,
  writeOther,
} from './questionAnswers'
import { RequestFrame } from './RequestFrame'

interface AskUserQuestionComposerProps {
  topicId: string
  request: PendingQuestionRequest
  onRespond: (answer: ToolApprovalAnswer) => Promise<unknown>
}

/** Asks what an agent wants to know, one question after the other. */
export function AskUserQuestionComposer({ topicId, request, onRespond }: AskUserQuestionComposerProps) {
  const { t } = useTranslation()
  const { approvalId, messageId, input } = request
  const { questions } = input
  const [answers, setAnswers] = useState(() => readAnswers(approvalId, questions))
  const texts = questions.map((item, index) => toAnswerText(item, answers[index]!))
  const [place, setPlace] = useState(() => Math.max(0, texts.indexOf('')))
  const [isSubmitting, setIsSubmitting] = useState(false)
  const question = questions[place]!
  const answer = answers[place]!
  const title = useRef<HTMLHeadingElement>(null)
  useLayoutEffect(() => {
    // What was pressed went away with its question, or is disabled at the first and last one.
    const pressed = document.activeElement
    if ((place > 0 && pressed === document.body) || pressed?.matches(':disabled')) {
      title.current?.focus({ preventScroll: true })
    }
  }, [place])
  const match = { approvalId, messageId }

  const respond = async (response: ToolApprovalAnswer) => {
    setIsSubmitting(true)
    if ((await onRespond(response)) !== false) forgetAnswers(approvalId)
    setIsSubmitting(false)
  }
  const submit = (given = answers) => {
    const told = questions.map((item, index) => [item.question, toAnswerText(item, given[index]!)])
    void respond({ match, approved: true, updatedInput: { ...input, answers: Object.fromEntries(told) } })
  }
  const change = (next: QuestionAnswer) => {
    const all = answers.with(place, next)
    keepAnswers(approvalId, all)
    setAnswers(all)
    return all
  }
  const goOn = (given = answers) => {
    if (questions.length === 1) submit(given)
    else if (place < questions.length - 1) setPlace(place + 1)
  }
  const choose = (label: string) => {
    const given = change(chooseOption(question, answer, label))
    if (!question.multiSelect && !hasPreviews(question)) goOn(given)
  }
  const preview = question.options.find(({ label }) => answer.labels.includes(label))?.preview
  return (
    <RequestFrame
      data-ui="chat.ask-user-question"
      topicId={topicId}
      title={question.header || t('message.tools.approval.question')}
    >
      <h5 ref={title} tabIndex={-1} className="px-3 text-base wrap-anywhere outline-none">
        {question.question}
      </h5>
      <div className="flex max-h-[40vh] flex-col gap-1.5 overflow-y-auto">
        {question.options.map(({ label, description }, index) => {
          const isSelected = answer.labels.includes(label)
          return (
            <OptionRow
              key={`${label}-${index}`}
              label={label}
              description={description}
              isSelected={isSelected}
              disabled={isSubmitting}
              mark={question.multiSelect && <Mark isSelected={isSelected} />}
              onSelect={() => choose(label)}
            />
          )
        })}
        <OtherRow
          key={place}
          question={question}
          answer={answer}
          disabled={isSubmitting}
          onChange={change}
          onEnter={() => texts[place] && goOn()}
        />
        {preview && (
          <pre className="shrink-0 overflow-x-auto rounded-lg bg-muted px-3 py-2 text-xs">{preview}</pre>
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
        <Button size="sm" disabled={texts.includes('') || isSubmitting} onClick={() => submit()}>
          {t('common.confirm')}
        </Button>
      </div>
    </RequestFrame>
  )
}

const hasPreviews = ({ options }: AskUserQuestionItem) => options.some(({ preview }) => preview)

function Mark({ isSelected }: { isSelected: boolean }) {
  return (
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

interface OtherRowProps {
  question: AskUserQuestionItem
  answer: QuestionAnswer
  disabled: boolean
  onChange: (answer: QuestionAnswer) => unknown
  onEnter: () => void
}

/** Models count on it: they are told that people can always answer in their own words. */
function OtherRow({ question, answer, disabled, onChange, onEnter }: OtherRowProps) {
  const { t } = useTranslation()
  const isGiven = answer.other.trim() !== '' && (question.multiSelect || answer.labels.length === 0)
  return (
    <label
      className={cn(
        'flex min-h-11 items-center gap-3 rounded-xl border py-1.5 pl-3 text-sm',
        question.multiSelect ? 'pr-3' : 'pr-1.5',
        isGiven && 'bg-accent',
      )}
    >
      <span className="shrink-0 font-medium">{t('agent.askUserQuestion.other')}</span>
      <Input
        value={answer.other}
        disabled={disabled}
        placeholder={t('agent.askUserQuestion.other_placeholder')}
        className="h-8 flex-1"
        onChange={({ target }) => onChange(writeOther(question, answer, target.value))}
        onKeyDown={({ key, nativeEvent }) => {
          if (key === 'Enter' && !nativeEvent.isComposing) onEnter()
        }}
      />
      {question.multiSelect && <Mark isSelected={isGiven} />}
    </label>
  )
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
