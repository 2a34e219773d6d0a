import { withoutAbsent } from '@shared/utils/withoutAbsent'
import type { ModelMessage, PrepareStepFunction, PrepareStepResult, StepResult, ToolSet } from 'ai'

import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('AgentHooks')

type StepOptions = Parameters<PrepareStepFunction<ToolSet>>[0]
type StepSettings = PrepareStepResult<ToolSet>
export type FinishedStep = StepResult<ToolSet>

export interface ToolExecutionStart {
  callId: string
  toolName: string
  input: unknown
  /** What the model saw when it made the call. */
  messages: ModelMessage[]
}

export interface ToolExecutionEnd extends ToolExecutionStart {
  durationMs: number
  toolOutput: { type: 'tool-result'; output: unknown } | { type: 'tool-error'; error: unknown }
}

type Eventually<Value> = Value | PromiseLike<Value>

/** What observers and the features of a request hear of a run, and may change in it. */
export interface HookSet {
  onStart?(): Eventually<void>
  /** Before each step; what it returns lies over the settings of the run. */
  prepareStep?(options: StepOptions): Eventually<StepSettings | void>
  onStepFinish?(step: FinishedStep): Eventually<void>
  /** Calls may overlap: `callId` tells them apart. */
  onToolExecutionStart?(event: ToolExecutionStart): Eventually<void>
  onToolExecutionEnd?(event: ToolExecutionEnd): Eventually<void>
  /** One of these three ends every run. */
  onFinish?(): Eventually<void>
  onAbort?(): Eventually<void>
  onError?(event: { error: unknown }): Eventually<'retry' | 'abort' | void>
}

type HookName = keyof HookSet
type HookOf<Name extends HookName> = NonNullable<HookSet[Name]>
type VoidHookName = Exclude<HookName, 'prepareStep' | 'onError'>

/** One hook set out of several. A hook that stands alone is used as it is, without a chain around it. */
export function composeHooks(parts: readonly HookSet[]): HookSet {
  if (parts.length <= 1) return parts[0] ?? {}
  return withoutAbsent({
    onStart: chain(parts, 'onStart', chainVoid),
    prepareStep: chain(parts, 'prepareStep', chainPrepareStep),
    onStepFinish: chain(parts, 'onStepFinish', chainVoid),
    onToolExecutionStart: chain(parts, 'onToolExecutionStart', chainVoid),
    onToolExecutionEnd: chain(parts, 'onToolExecutionEnd', chainVoid),
    onFinish: chain(parts, 'onFinish', chainVoid),
    onAbort: chain(parts, 'onAbort', chainVoid),
    onError: chain(parts, 'onError', chainOnError),
  })
}

/** Calls a hook whose failure is nobody's business but the log's. */
export async function callGuarded<Name extends VoidHookName>(
  hooks: HookSet,
  name: Name,
  ...args: Parameters<HookOf<Name>>
): Promise<void> {
  try {
    await (hooks[name] as ((...given: unknown[]) => Eventually<void>) | undefined)?.(...args)
  } catch (error) {
    logger.warn(`${name} hook threw; the run goes on`, serializeError(error))
  }
}

function chain<Name extends HookName>(
  parts: readonly HookSet[],
  name: Name,
  join: (hooks: HookOf<Name>[], name: Name) => HookOf<Name>,
): HookOf<Name> | undefined {
  const hooks = parts.flatMap((part) => (part[name] ? [part[name].bind(part) as HookOf<Name>] : []))
  return hooks.length > 1 ? join(hooks, name) : hooks[0]
}

function chainVoid<Name extends VoidHookName>(hooks: HookOf<Name>[], name: Name): HookOf<Name> {
  const run = async (...args: unknown[]) => {
    for (const hook of hooks) {
      try {
        await (hook as (...given: unknown[]) => Eventually<void>)(...args)
      } catch (error) {
        logger.warn(`composed ${name} hook threw; continuing chain`, serializeError(error))
      }
    }
  }
  return run as HookOf<Name>
}

function chainOnError(hooks: HookOf<'onError'>[]): HookOf<'onError'> {
  return async (event) => {
    let answer: 'retry' | 'abort' = 'abort'
    for (const hook of hooks) {
      try {
        if ((await hook(event)) === 'retry') answer = 'retry'
      } catch (error) {
        logger.warn('composed onError hook threw; continuing chain', serializeError(error))
      }
    }
    return answer
  }
}

/** Each part sees the messages that the parts before it left. A failure ends the run: it may be an abort. */
function chainPrepareStep(hooks: HookOf<'prepareStep'>[]): HookOf<'prepareStep'> {
  return async (options) => {
    let settings: StepSettings | undefined
    let current = options
    for (const hook of hooks) {
      const result = await hook(current)
      if (!result) continue
      settings = { ...settings, ...result }
      if (result.messages) current = { ...current, messages: result.messages }
    }
    return settings
  }
}
