import type { Options, WarmQuery } from '@anthropic-ai/claude-agent-sdk'
import type { ChildProcess } from 'node:child_process'

import { serializeError } from '@shared/ai/serializedError'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { buildClaudeCodeWarmQueryRequestForAgentSession, type QueryRequest } from '../settings/queryRequest'
import { createClaudeCodeWarmQuerySignature } from './warmQuerySignature'

const logger = loggerService.withContext('ClaudeCodeWarmQueryManager')

/** Each takes more than 100 MB. */
const LIFE_MS = 15 * 60_000
const MOST_START_MS = 30_000

/** A program that was started for nobody yet, with all that belongs to it. */
export interface WarmProgram {
  query: WarmQuery
  child: ChildProcess
  /** With what it was started: its tool servers and its key are the ones that work. */
  request: QueryRequest
}

export interface WarmStart {
  request: QueryRequest
  /** The conversation that it goes on with. */
  resumeToken: string | undefined
}

interface Entry {
  sessionId: string
  signature: string
  ready: Promise<WarmProgram | undefined>
  timer: NodeJS.Timeout
}

/** With what the program is started, whoever starts it. */
export const toStartOptions = ({ request, resumeToken }: WarmStart): Options => ({
  ...request.options,
  permissionMode: request.permissionMode as Options['permissionMode'],
  ...(resumeToken && { resume: resumeToken }),
})

/** Keeps one program ready for the session that was left last, so that its next answer comes at once. */
class ClaudeCodeWarmQueryManager {
  private entry: Entry | undefined
  /** The session for which one is about to be started, unless somebody asks there for a program before. */
  private preparing: string | undefined

  async prewarmAgentSession(sessionId: string): Promise<void> {
    this.preparing = sessionId
    try {
      const request = await buildClaudeCodeWarmQueryRequestForAgentSession(sessionId)
      if (!request) return
      if (this.preparing !== sessionId) return request.close()
      const resumeToken = agentSessionMessageService.getLastRuntimeResumeToken(sessionId) ?? undefined
      await this.keep(sessionId, { request, resumeToken })
    } catch (error) {
      // Whoever asks the agent something hears of it.
      logger.debug('An agent can not be made ready', { sessionId }, serializeError(error))
    }
  }

  private async keep(sessionId: string, start: WarmStart): Promise<void> {
    this.clear()
    const entry: Entry = {
      sessionId,
      signature: signatureOf(start),
      ready: this.start(sessionId, start),
      timer: setTimeout(() => this.clear(sessionId), LIFE_MS).unref(),
    }
    this.entry = entry
    const program = await entry.ready
    const forget = () => {
      if (this.entry === entry) this.clear(sessionId)
    }
    if (program) program.child.once('exit', forget)
    else forget()
  }

  /**
   * Each is handed over once, and only where it does what is wanted now. Else it ends: two programs in one conversation
   * would spoil it.
   */
  async consume(sessionId: string, wanted: WarmStart): Promise<WarmProgram | undefined> {
    const { entry } = this
    if (entry?.sessionId !== sessionId) {
      this.clear(sessionId)
      return undefined
    }
    if (entry.signature !== signatureOf(wanted)) {
      logger.info('The program that was started ahead of time does not fit any more', { sessionId })
      this.clear()
      return undefined
    }
    clearTimeout(entry.timer)
    this.entry = undefined
    const program = await entry.ready
    if (!program || isRunning(program.child)) return program
    program.request.close()
    return undefined
  }

  /** Of one session or of any. */
  clear(sessionId?: string): void {
    const isMeant = (id: string | undefined) => sessionId === undefined || id === sessionId
    if (isMeant(this.preparing)) this.preparing = undefined
    const { entry } = this
    if (!entry || !isMeant(entry.sessionId)) return
    clearTimeout(entry.timer)
    this.entry = undefined
    void entry.ready.then((program) => {
      program?.query.close()
      program?.request.close()
    })
  }

  private async start(sessionId: string, start: WarmStart): Promise<WarmProgram | undefined> {
    const { request } = start
    try {
      const { startup } = await import('@anthropic-ai/claude-agent-sdk')
      const { promise: started, resolve: tell } = Promise.withResolvers<ChildProcess>()
      const query = await startup({
        initializeTimeoutMs: MOST_START_MS,
        options: {
          ...toStartOptions(start),
          spawnClaudeCodeProcess: (program) => {
            const child = application.get('ClaudeCodeProcessManager').spawn(program, sessionId)
            // Until somebody listens, it must not wait for them.
            child.stderr?.resume()
            tell(child)
            return child as never
          },
        },
      })
      return { query, child: await started, request }
    } catch (error) {
      logger.warn(
        'The program of an agent could not be started ahead of time',
        { sessionId },
        serializeError(error),
      )
      request.close()
      return undefined
    }
  }
}

const isRunning = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode === null && signalCode === null

const signatureOf = (start: WarmStart): string =>
  createClaudeCodeWarmQuerySignature(
    toStartOptions(start),
    start.request.credentialsFingerprint,
    start.request.knowledgeBaseIds,
  )

export const claudeCodeWarmQueryManager = new ClaudeCodeWarmQueryManager()
