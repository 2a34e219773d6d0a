import { jsonSchema, tool } from 'ai'
import { expect, it, onTestFinished, vi } from 'vitest'

import type { ChatMessage } from '@shared/ai/chat'
import { isAutomaticName, sanitizeConversationTitle } from '@shared/ai/conversationTitle'
import { type MessagePart, withZentriMeta } from '@shared/data/message'
import { WindowType } from '@main/services/windows/windowTypes'
import type { ServedRequest } from '@tests/modelServer'
import { testStreams } from '@tests/support/testStreams'

import { agentService } from '../../../data/agent/AgentService'
import { agentSessionService } from '../../../data/agent/AgentSessionService'
import { assistantDataService } from '../../../data/assistant/AssistantDataService'
import { messageService } from '../../../data/message/MessageService'
import { modelService } from '../../../data/model/ModelService'
import { providerService } from '../../../data/provider/ProviderService'
import { topicService } from '../../../data/topic/TopicService'
import { registry } from '../../tools/ToolRegistry'
import { topicNamingService } from './TopicNamingService'

async function testNaming() {
  const all = await testStreams()
  await all.app.get('PreferenceService').set('topic.naming.enabled', true)
  await all.app.get('PreferenceService').set('app.language', 'de-DE')
  const isNaming = ({ body }: ServedRequest) => JSON.stringify(body).includes('into a title in de-DE')
  const nameOf = (topicId: string) => topicService.getById(topicId).name
  return { ...all, isNaming, nameOf }
}

it('names a topic after its first words, then after what was said', async () => {
  const { addTopic, server, window, isNaming, nameOf } = await testNaming()
  const topicId = addTopic()
  server.reply = (request) => (isNaming(request) ? '"Das **Wetter** in Lyon."\n' : 'It is sunny.')
  await window.say(topicId, 'How is the weather in Lyon, the old city where the Rhône, and the Saône, meet?')
  expect(nameOf(topicId)).toBe('How is the weather in Lyon, the old city where the Rhône')
  await vi.waitFor(() => expect(nameOf(topicId)).toBe('Das Wetter in Lyon'))
  expect(window.payloadsOf('ai.topic.auto_renamed')).toEqual([{ topicId }, { topicId }])
  expect(topicService.getById(topicId).isNameManuallyEdited).toBe(false)

  // From now on the name stays.
  await window.say(topicId, 'And in Turin?')
  await vi.waitFor(() => expect(server.requests).toHaveLength(3))
  await vi.waitFor(() => expect(window.payloadsOf('ai.stream.done')).toHaveLength(2))
  expect(server.requests.filter(isNaming)).toHaveLength(1)
})

it('names a topic after what was said where its first words were written anew', async () => {
  const { addTopic, server, window, isNaming, nameOf } = await testNaming()
  const topicId = addTopic()
  server.reply = (request) => (isNaming(request) ? 'Wetter in Lyon' : 'It is sunny.')
  server.next({ refuse: { status: 403 } })
  await window.say(topicId, 'How is the wether?')
  await vi.waitFor(() => expect(window.payloadsOf('ai.stream.error')).toHaveLength(1))
  expect(nameOf(topicId)).toBe('How is the wether?')

  const [asked] = messageService.getBranchMessages(topicId).items
  const parts: MessagePart[] = [{ type: 'text', text: 'Tell me the weather' }]
  const { id: parentAnchorId } = messageService.createSibling(asked!.message.id, { parts })
  await window.ask('ai.stream.open', { topicId, trigger: 'regenerate-message', parentAnchorId })
  await vi.waitFor(() => expect(nameOf(topicId)).toBe('Wetter in Lyon'))
})

it('asks for a title without the tools and the parameters of the assistant', async () => {
  const { addTopic, server, window, isNaming, nameOf } = await testNaming()
  const execute = vi.fn(() => 'Sent')
  registry.register({
    name: 'send_mail',
    namespace: 'mail',
    description: 'Sends the mail',
    defer: 'never',
    tool: tool({ inputSchema: jsonSchema({ type: 'object', properties: {} }), execute }),
    applies: ({ assistant }) => assistant !== undefined,
  })
  onTestFinished(() => void registry.deregister('send_mail'))
  const topicId = addTopic()
  assistantDataService.update(topicService.getById(topicId).assistantId!, {
    settings: { customParameters: [{ name: 'user', type: 'string', value: 'Ann' }] },
  })
  const call = { toolCalls: [{ name: 'send_mail', input: {} }] }
  // A model that has the tool uses it, whatever it was asked.
  server.reply = ({ body }) => {
    const { tools, messages } = body as { tools?: unknown; messages: { role: string }[] }
    return tools && messages.at(-1)?.role !== 'tool' ? call : 'The mail'
  }
  await window.say(topicId, 'Send the mail')
  await vi.waitFor(() => expect(nameOf(topicId)).toBe('The mail'))
  expect(execute).toHaveBeenCalledTimes(1)
  const [asked, ...others] = server.requests.filter(isNaming)
  expect(others).toEqual([])
  expect(asked!.body).not.toHaveProperty('tools')
  expect(asked!.body).not.toHaveProperty('user')
  expect(server.requests[0]!.body).toHaveProperty('user', 'Ann')
})

it('leaves a name that a person has chosen, even while the model thinks', async () => {
  const { addTopic, server, window, isNaming, nameOf } = await testNaming()
  const topicId = addTopic()
  server.reply = (request) => {
    if (isNaming(request)) topicService.update(topicId, { name: 'Mine' })
    return 'Sunny'
  }
  await window.say(topicId, 'How is the weather?')
  await vi.waitFor(() => expect(server.requests).toHaveLength(2))
  await vi.waitFor(() => expect(window.payloadsOf('ai.stream.done')).toHaveLength(1))
  expect(nameOf(topicId)).toBe('Mine')
})

it('says in the main window when the model for names fails', async () => {
  const { app, addTopic, server, window, isNaming, nameOf } = await testNaming()
  const windows = app.get('WindowManager')
  const main = windows.getWindow(windows.open(WindowType.Main))!
  const send = vi.spyOn(main.page, 'send')
  const topicId = addTopic()
  server.reply = (request) => (isNaming(request) ? { refuse: { status: 403 } } : 'Sunny')
  await window.say(topicId, 'How is it?')
  await vi.waitFor(() =>
    expect(send).toHaveBeenCalledWith(expect.anything(), 'ai.topic.naming_failed', {
      message: expect.stringContaining('may not use') as string,
      kind: 'service',
    }),
  )
  expect(nameOf(topicId)).toBe('How is it?')
})

it('asks the model of the chat where the service of the one for names is turned off', async () => {
  const { app, addTopic, server, window, isNaming, nameOf } = await testNaming()
  providerService.create({ providerId: 'off', name: 'Off' })
  providerService.update('off', { isEnabled: false })
  modelService.create([{ dto: { providerId: 'off', modelId: 'a' } }])
  await app.get('PreferenceService').set('topic.naming.model_id', 'off::a')
  const topicId = addTopic()
  server.reply = (request) => (isNaming(request) ? 'Wetter' : 'Sunny')
  await window.say(topicId, 'How is it?')
  await vi.waitFor(() => expect(nameOf(topicId)).toBe('Wetter'))
})

it('names the sessions of agents, too', async () => {
  const { app, addModel, server, window } = await testNaming()
  await app.get('PreferenceService').set('topic.naming.model_id', addModel())
  const { id: agentId } = agentService.createAgentWithId('ada', { type: 'claude-code', name: 'Ada' })
  const workspace = { type: 'system' } as const
  const { id: sessionId } = agentSessionService.create({ agentId, name: '', workspace })
  const nameOf = () => agentSessionService.getById(sessionId).name

  // The name of a picture stands in the text, and the model reads none of it there.
  const token = { id: 'p', kind: 'file' as const, label: 'desk.png', index: 0, textOffset: 0 }
  const text = withZentriMeta(
    { type: 'text', text: ' Tidy up' },
    { composer: { version: 1, tokens: [token] } },
  )
  const userMessage = { parts: [text] }
  topicNamingService.maybeRenameAgentSessionFromFirstUserMessage(sessionId, userMessage)
  expect(nameOf()).toBe('desk.png Tidy up')
  const finalMessage: ChatMessage = { id: '1', role: 'assistant', parts: [{ type: 'text', text: 'Done' }] }
  server.next('Ordnung')
  await topicNamingService.maybeRenameAgentSession({ sessionId, userMessage, finalMessage })
  expect(nameOf()).toBe('Ordnung')
  expect(window.payloadsOf('ai.agent.session.auto_renamed')).toEqual([{ sessionId }, { sessionId }])
  expect(agentSessionService.getById(sessionId).isNameManuallyEdited).toBe(false)
})

it.each([
  ['<think>{"role": 1}\nWell.</think>\n\n# "A title"', 'A title'],
  ['« Un titre »', 'Un titre'],
  ["'What's new in Rome'", "What's new in Rome"],
  ['标题。', '标题'],
  ['《红楼梦》的作者与《三体》', '《红楼梦》的作者与《三体》'],
  ['「“Hamlet” and more.」', '“Hamlet” and more'],
  ['"A title', 'A title'],
  ['„Luceafărul” de Eminescu', '„Luceafărul” de Eminescu'],
  ['<think>I never stop', ''],
  ['```json\n{"title": "Un titre"}\n```', 'Un titre'],
  ['Sure: [{"role":"user","mainText":"hi"}]', ''],
  ['👍'.repeat(100), '👍'.repeat(80)],
])('cleans the title %j', (answer, title) => {
  expect(sanitizeConversationTitle(answer)).toBe(title)
})

it.each([
  ['', undefined, true],
  ['Untitled ', undefined, true],
  ['How is the', undefined, false],
  ['how is the', '  How\nis the weather', true],
  ['Heading', '# Heading', true],
  ['Weather', 'How is the weather', false],
])('takes the name %j of a talk that began with %j as automatic: %s', (name, text, isAutomatic) => {
  expect(isAutomaticName(name, text)).toBe(isAutomatic)
})
