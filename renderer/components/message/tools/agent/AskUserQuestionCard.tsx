import { CircleCheckIcon } from 'lucide-react'

import { getAskUserQuestionAnswers, parseAskUserQuestionToolInput } from '../askUserQuestion'
import { SkeletonValue, ToolStreamingContext } from '../pieces/streaming'
import { getRecords, getText } from './fields'

interface AskUserQuestionCardProps {
  input: unknown
  output: unknown
  isStreaming: boolean
}

/** What an agent wanted to know, and what it was told. It is answered in the composer's place. */
export function AskUserQuestionCard({ input, output, isStreaming }: AskUserQuestionCardProps) {
  const answers = { ...getAskUserQuestionAnswers(input), ...getAskUserQuestionAnswers(output) }
  const questions = parseAskUserQuestionToolInput(input)?.questions ?? getRecords(input, 'questions')
  return (
    <ToolStreamingContext value={isStreaming}>
      <div
        data-ui="chat.ask-user-question-card"
        className="flex flex-col gap-3 rounded-xl border bg-card px-4 py-3 text-sm"
      >
        {questions.length === 0 && <SkeletonValue value="" width="60%" />}
        {questions.map((item, index) => {
          const question = getText(item, 'question')
          const answer = question === undefined ? undefined : answers[question]
          return (
            <div key={index} data-ui="chat.completed-content" className="flex flex-col gap-1">
              <span className="text-xs text-foreground-tertiary">
                <SkeletonValue value={getText(item, 'header')} />
              </span>
              <span>
                <SkeletonValue value={question} width="100%" />
              </span>
              {answer && (
                <span className="flex items-center gap-1.5 font-medium">
                  <CircleCheckIcon size={15} aria-hidden className="shrink-0 text-success" />
                  {answer}
                </span>
              )}
            </div>
          )
        })}
      </div>
    </ToolStreamingContext>
  )
}
