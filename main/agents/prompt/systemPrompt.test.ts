import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { agentService } from '@main/data/agent/AgentService'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import type { UniqueModelId } from '@shared/data/model'
import { testAgents } from '@tests/support/testAgents'

import { createBuiltinAssistantFeedbackSession, resolveLocalizedField } from '../builtin/builtinAgents'
import { buildSystemPrompt } from './systemPrompt'

it('tells an agent who it is and what it knows', async () => {
  const { app, openSession, agentId } = await testAgents()
  const session = agentSessionService.getById(openSession().id)
  const dataPath = path.join(app.folder, 'ada')
  mkdirSync(path.join(dataPath, 'memory'), { recursive: true })
  const context = { session, agent: agentService.getAgent(agentId)!, dataPath, knowledgeBaseIds: [] }
  expect(await buildSystemPrompt(context)).toMatchObject({
    preset: 'claude_code',
    append: expect.stringContaining('Bootstrap Mode'),
  })
  writeFileSync(path.join(dataPath, 'soul.md'), 'I am Ada')
  writeFileSync(path.join(dataPath, 'memory/FACT.md'), 'Ann bakes bread')
  writeFileSync(path.join(app.folder, 'secret'), 'A secret')
  symlinkSync(path.join(app.folder, 'secret'), path.join(dataPath, 'USER.md'))
  const { append } = (await buildSystemPrompt(context)) as { append: string }
  expect(append).toMatch(/I am Ada[^]*Ann bakes bread[^]*You are a helpful assistant/)
  expect(append).not.toMatch(/Bootstrap Mode|A secret|kb_search/)
})

it('gives the built-in assistant what it lacks, and keeps what it wrote', async () => {
  const { app } = await testAgents()
  const session = await createBuiltinAssistantFeedbackSession()
  const agent = agentService.getAgent(session.agentId!)!
  expect(agent.configuration?.builtin_role).toBe('assistant')
  const dataPath = path.join(app.folder, 'assistant')
  mkdirSync(dataPath)
  writeFileSync(path.join(dataPath, 'SOUL.md'), '')
  writeFileSync(path.join(dataPath, 'USER.md'), 'Ann')
  const prompt = await buildSystemPrompt({ session, agent, dataPath, knowledgeBaseIds: [] })
  expect(prompt).toMatchObject({
    prompt: expect.stringMatching(/I am Vorelith Assistant[^]*Ann[^]*Current working directory/),
  })
  expect(readFileSync(path.join(dataPath, 'USER.md'), 'utf8')).toBe('Ann')
})

it('gives the built-in assistant the first default model, and leaves it its own', async () => {
  const { app, agentId } = await testAgents()
  const preferences = app.get('PreferenceService')
  await preferences.set('chat.default_model_id', null)
  const { agentId: assistantId } = await createBuiltinAssistantFeedbackSession()
  const readModel = () => agentService.getAgent(assistantId!)!.model
  expect(readModel()).toBeNull()
  const model = agentService.getAgent(agentId)!.model as UniqueModelId
  await preferences.set('chat.default_model_id', model)
  expect(readModel()).toBe(model)
  await preferences.set('chat.default_model_id', null)
  expect(readModel()).toBe(model)
})

it.each([
  [{ 'zh-CN': '助手', 'en-US': 'Helper' }, 'zh-TW', '助手'],
  [{ 'zh-CN': '助手', 'en-US': 'Helper' }, 'fr-FR', 'Helper'],
  [{ 'zh-CN': '助手' }, 'fr-FR', '助手'],
  [{ 'fr-FR': '', 'en-US': 'Helper' }, 'fr-FR', 'Helper'],
  ['Helper', 'fr-FR', 'Helper'],
  [7, 'fr-FR', undefined],
])('reads %j in %s', (value, language, expected) => {
  expect(resolveLocalizedField(value, language)).toBe(expected)
})
