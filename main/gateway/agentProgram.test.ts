import { query } from '@anthropic-ai/claude-agent-sdk'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { SERVICES, type Service, testGateway } from '@tests/support/testGateway'

import { aiUsageRecordService } from '../data/usage/AiUsageRecordService'

it.each(Object.keys(SERVICES) as Service[])(
  'carries a turn of the real agent program with two tool calls over %s',
  async (service) => {
    const { app, gateway, server, addModel } = await testGateway()
    const model = addModel(service)
    const cwd = path.join(app.folder, 'workspace')
    mkdirSync(cwd)
    const file = path.join(cwd, 'notes.txt')
    writeFileSync(file, 'The sun rose at six.')
    const usageContext = { source: { type: 'agent', id: 'agent-1' }, assistantMessageId: 'message-1' }
    const { baseUrl, apiKey, usageHeaders } = await gateway.openAgentSession('session-1', () => ({
      usageContext,
    }))
    const usage = { inputTokens: 100, outputTokens: 10 }
    server.next(
      { reasoning: 'I should look first.', toolCalls: [{ name: 'Read', input: { file_path: file } }], usage },
      {
        reasoning: 'That was the morning.',
        text: 'Now I write.',
        toolCalls: [{ name: 'Write', input: { file_path: file, content: 'It set at nine.' } }],
        usage,
      },
      { text: 'Done.', usage },
    )
    let result: unknown
    for await (const message of query({
      prompt: 'Say when the sun set',
      options: {
        model,
        cwd,
        settingSources: [],
        strictMcpConfig: true,
        permissionMode: 'acceptEdits',
        maxThinkingTokens: 2000,
        env: {
          PATH: process.env['PATH'],
          HOME: path.join(app.folder, 'home'),
          TMPDIR: app.folder,
          CLAUDE_CONFIG_DIR: path.join(app.folder, 'agents'),
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
          CLAUDE_CODE_MAX_RETRIES: '0',
          ANTHROPIC_BASE_URL: baseUrl,
          ANTHROPIC_API_KEY: apiKey,
          ANTHROPIC_CUSTOM_HEADERS: Object.entries(usageHeaders)
            .map((header) => header.join(': '))
            .join('\n'),
        },
      },
    })) {
      if (message.type === 'result') result = message
    }
    expect(result).toMatchObject({ subtype: 'success', is_error: false, result: 'Done.' })
    expect(readFileSync(file, 'utf8')).toBe('It set at nine.')
    const booked = aiUsageRecordService.getMessageUsageProjection({ kind: 'agent-session', id: 'message-1' })
    expect(booked).toMatchObject({ inputTokens: 300, outputTokens: 30 })
  },
)
