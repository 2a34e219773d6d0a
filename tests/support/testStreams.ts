import { onTestFinished, vi } from 'vitest'

import { messages } from '@runtime'

import type { ChatChunk } from '@shared/ai/chat'
import { LiveMessage } from '@shared/ai/LiveMessage'
import type { MessagePart } from '@shared/data/message'
import type { EndpointType, UniqueModelId } from '@shared/data/model'
import type { IpcEvent, IpcEvents, IpcInput, IpcOutput, IpcRoute } from '@shared/ipc'
import type { AttachedExecution, StreamAcknowledgement, StreamChunkPayload } from '@shared/ipc/aiStream'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { IpcError, type IpcReply } from '@shared/ipc/IpcError'

import { AiService } from '@main/ai/AiService'
import { TraceStorageService } from '@main/ai/observability/TraceStorageService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { assistantDataService } from '@main/data/assistant/AssistantDataService'
import { messageService } from '@main/data/message/MessageService'
import { modelService } from '@main/data/model/ModelService'
import { providerService } from '@main/data/provider/ProviderService'
import { topicService } from '@main/data/topic/TopicService'
import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { WindowManager } from '@main/services/windows/WindowManager'
import { WindowType } from '@main/services/windows/windowTypes'

import { type ModelServerOptions, startModelServer } from '../modelServer'
import type { FakeWindow } from './fakeWindow'
import { testApp } from './testApp'

/**
 * Conversations on a fresh profile, held from a window as a page holds them, with a model server that answers. The test
 * needs a `vi.mock` of "@runtime" that makes fake windows.
 */
export async function testStreams(options?: ModelServerOptions) {
  const app = await testApp({
    services: {
      DbService,
      CacheService,
      PreferenceService,
      IpcApiService,
      TraceStorageService,
      AiService,
      AiStreamManager,
      WindowManager,
    },
  })
  const server = await startModelServer({ reply: 'Good morning', ...options })
  onTestFinished(async () => {
    await app.stop()
    await server.stop()
  })
  // Titles would ask the model server, too.
  await app.get('PreferenceService').set('topic.naming.enabled', false)

  /** A provider that speaks one dialect, with one model. */
  const addModel = (
    modelId = 'gpt-4o',
    endpoint: EndpointType = 'openai-chat-completions',
    adapterFamily?: string,
    key = 'key-of-the-test',
  ): UniqueModelId => {
    const providerId = `my-${modelId.replace(/\W/g, '-')}`
    providerService.create({
      providerId,
      name: 'Mine',
      defaultChatEndpoint: endpoint,
      endpointConfigs: { [endpoint]: { baseUrl: server.url, adapterFamily } },
      apiKeys: [{ id: 'key-id', key, isEnabled: true }],
    })
    providerService.update(providerId, { isEnabled: true })
    modelService.create(modelService.enrichCreateItems([{ providerId, modelId }]))
    return `${providerId}::${modelId}`
  }

  /** A topic whose assistant has the model. */
  const addTopic = (modelId: string = addModel()): string => {
    const { id: assistantId } = assistantDataService.create({ name: 'Ann', modelId })
    return topicService.create({ assistantId }).id
  }

  const openWindow = () => {
    const windowId = app.get('WindowManager').open(WindowType.SubWindow, { initData: {} })
    return new TestWindow(app.get('WindowManager').getWindow(windowId) as FakeWindow)
  }
  const window = openWindow()

  return {
    app,
    server,
    manager: app.get('AiStreamManager'),
    addModel,
    addTopic,
    window,
    openWindow,
    /** The conversation as it is stored, to the message at which it stands. */
    readPath: (topicId: string) =>
      messageService.getBranchMessages(topicId, { limit: 200 }).items.map(({ message }) => message),
    untilStatus: (topicId: string, status: string) =>
      vi.waitFor(() => {
        const record = app.get('CacheService').getShared(`topic.stream.statuses.${topicId}`)
        if (record?.status !== status) throw new Error(`The topic is "${record?.status}", not "${status}"`)
        return record
      }),
  }
}

type StartedTurn = Exclude<StreamAcknowledgement, { mode: 'blocked' }>

type Event = { [Name in IpcEvent]: { name: Name; payload: IpcEvents[Name] } }[IpcEvent]
type StreamEvent = Extract<Event, { name: `ai.stream.${string}` }>

/** Asks and listens as a page does. */
export class TestWindow {
  readonly events: Event[] = []
  private readonly listeners = new Set<(event: Event) => void>()

  constructor(readonly window: FakeWindow) {
    window.page.send = (channel, name, payload) => {
      if (channel !== IpcChannel.IpcApi_Event) return
      // Everything crosses as text.
      const event = { name, payload: JSON.parse(JSON.stringify(payload ?? null)) } as Event
      this.events.push(event)
      for (const listener of this.listeners) listener(event)
    }
  }

  async ask<Route extends IpcRoute>(route: Route, input: IpcInput<Route>): Promise<IpcOutput<Route>> {
    const event = this.window.page.messageEvent()
    const reply = (await messages.request(event, IpcChannel.IpcApi_Request, [route, input])) as IpcReply
    if (!reply.ok) throw IpcError.fromJSON(reply.error)
    return JSON.parse(JSON.stringify(reply.data ?? null)) as IpcOutput<Route>
  }

  say(topicId: string, text: string, more: Partial<IpcInput<'ai.stream.open'>> = {}) {
    const userMessageParts: MessagePart[] = [{ type: 'text', text }]
    return this.ask('ai.stream.open', {
      topicId,
      trigger: 'submit-message',
      userMessageParts,
      ...more,
    }) as Promise<StartedTurn>
  }

  payloadsOf<Name extends IpcEvent>(name: Name): IpcEvents[Name][] {
    return this.events.flatMap((event) => (event.name === name ? [event.payload as IpcEvents[Name]] : []))
  }

  /** Follows a running turn from now on, by the rules in shared/ipc/aiStream.ts. */
  follow(topicId: string) {
    return new FollowedTurn(this, topicId, (listener) => {
      this.listeners.add(listener)
    })
  }
}

class FollowedTurn {
  private readonly chunks = new Map<string, ChatChunk[]>()
  private readonly executions = new Map<string, AttachedExecution>()
  private kept: StreamEvent[] | undefined = []
  readonly isAttached: Promise<boolean>

  constructor(
    private readonly window: TestWindow,
    topicId: string,
    listen: (listener: (event: Event) => void) => void,
  ) {
    listen((event) => {
      if (!event.name.startsWith('ai.stream.') || (event as StreamEvent).payload.topicId !== topicId) return
      if (this.kept) this.kept.push(event as StreamEvent)
      else this.take(event as StreamEvent)
    })
    this.isAttached = window.ask('ai.stream.attach', { topicId }).then((result) => {
      if (result.status !== 'attached') return false
      for (const execution of result.executions) this.executions.set(execution.executionId, execution)
      for (const payload of result.bufferedChunks) this.add(payload)
      const kept = this.kept!
      this.kept = undefined
      for (const event of kept) this.take(event)
      return true
    })
  }

  private take({ name, payload }: StreamEvent): void {
    if (name !== 'ai.stream.chunk') return
    if (payload.seq > (this.executions.get(payload.executionId)?.seq ?? 0)) this.add(payload)
  }

  private add({ executionId, chunk }: StreamChunkPayload): void {
    this.chunks.set(executionId, [...(this.chunks.get(executionId) ?? []), chunk])
  }

  /** The window has closed in the meantime. */
  get isCutOff(): boolean {
    return this.window.window.isDestroyed()
  }

  readParts(executionId: string): MessagePart[] {
    const answer = new LiveMessage(this.executions.get(executionId)?.parts)
    for (const chunk of this.chunks.get(executionId) ?? []) answer.add(chunk)
    return answer.read()
  }
}
