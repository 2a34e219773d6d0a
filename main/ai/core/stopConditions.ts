import type { StopCondition, ToolSet } from 'ai'

import { ToolLoopTerminalError } from './errors'
import type { FinishedStep } from './hooks'

/**
 * Why a tool loop ended. The SDK only says that it did, so conditions are tracked by themselves, and outputs of
 * our own tools that end a turn are marked: a tool of somebody else can't forge one by its shape.
 */
type StopReason = 'tool-call-limit' | 'steer-yield'
type AnyStopCondition = StopCondition<ToolSet>

interface TrackedState {
  reason: StopReason
  /** The step at which it last said stop. */
  step?: FinishedStep
}

const tracked = new WeakMap<AnyStopCondition, TrackedState>()

export function trackStopCondition(reason: StopReason, condition: AnyStopCondition): AnyStopCondition {
  const state: TrackedState = { reason }
  const trackedCondition: AnyStopCondition = async (options) => {
    const stops = await condition(options)
    state.step = stops ? options.steps.at(-1) : undefined
    return stops
  }
  tracked.set(trackedCondition, state)
  return trackedCondition
}

type StopConditions = AnyStopCondition | readonly AnyStopCondition[] | undefined

function wasStopReasonTriggered(
  stopWhen: StopConditions,
  reason: StopReason,
  steps: readonly FinishedStep[],
): boolean {
  const last = steps.at(-1)
  return (
    last !== undefined &&
    [stopWhen ?? []].flat().some((condition) => {
      const state = tracked.get(condition)
      return state?.reason === reason && state.step === last
    })
  )
}

/** What a tool of the application returns when the turn can't go on; `userMessage` is meant for the user. */
export interface TerminalToolFailure {
  terminal: true
  retryable?: false
  error: string
  userMessage?: string
  i18nKey?: string
}

const trustedFailures = new WeakSet<object>()

/** Only for outputs of the application's own tools. */
export function trustTerminalFailure<Failure extends TerminalToolFailure>(output: Failure): Failure {
  trustedFailures.add(output)
  return output
}

export function getTrustedLocalToolTerminalFailure(
  output: unknown,
): Pick<TerminalToolFailure, 'error' | 'userMessage' | 'i18nKey'> | undefined {
  if (typeof output !== 'object' || output === null || !trustedFailures.has(output)) return undefined
  const { terminal, error, userMessage, i18nKey } = output as Record<string, unknown>
  if (terminal !== true || typeof error !== 'string') return undefined
  return {
    error,
    ...(typeof userMessage === 'string' && { userMessage }),
    ...(typeof i18nKey === 'string' && { i18nKey }),
  }
}

/** The failure with which a finished loop must end after all, if any. */
export function resolveToolLoopTerminalError({
  steps,
  stopWhen,
}: {
  steps: readonly FinishedStep[]
  stopWhen: StopConditions
}): ToolLoopTerminalError | undefined {
  const outputs = steps.flatMap((step) => step.toolResults.map((result): unknown => result.output))
  const failure = outputs.reverse().map(getTrustedLocalToolTerminalFailure).find(Boolean)
  if (failure) return new ToolLoopTerminalError(failure.userMessage ?? failure.error, failure.i18nKey)
  // The user has said something meanwhile, which the next turn answers.
  if (wasStopReasonTriggered(stopWhen, 'steer-yield', steps)) return undefined
  if (!wasStopReasonTriggered(stopWhen, 'tool-call-limit', steps)) return undefined
  return new ToolLoopTerminalError(
    'The answer was stopped because it reached the limit of tool calls.',
    'tool_call_limit_reached',
  )
}
