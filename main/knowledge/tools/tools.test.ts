import { expect, it } from 'vitest'

import { readAnswer, textOf, userMessage } from '@tests/support/testAi'
import { testKnowledge } from '@tests/support/testKnowledge'

import { application } from '../../core/application'
import { searchKnowledgeBases } from '../../gateway/knowledgeSearch'

it('gives a chat, an agent and other programs the same passage with its source', async () => {
  await using knowledge = await testKnowledge()
  const { service, base, settle, server } = knowledge
  const strangers = await service.createBase({ name: 'Not chosen' })
  const passage = 'The boiler is behind the blue door.'
  for (const { id } of [base, strangers]) {
    await service.addItems(id, [{ type: 'note', data: { source: 'me', content: `${passage} Of ${id}` } }])
    await settle(id)
  }
  const [found] = await service.search(base.id, 'boiler')

  const read = { baseId: base.id, conceptId: found!.conceptId }
  server.next(
    { toolCalls: [{ name: 'kb_search', input: { query: 'boiler', baseIds: [strangers.id] } }] },
    { toolCalls: [{ name: 'kb_search', input: { query: 'boiler', baseIds: [] } }] },
    { toolCalls: [{ name: 'kb_read', input: { ...read, pattern: 'BLUE' } }] },
    'Behind the blue door.',
  )
  const question = userMessage('Where is the boiler?')
  const answer = await readAnswer(
    await application.get('AiService').streamText({
      uniqueModelId: 'mine::gpt-4o',
      messages: [question],
      knowledgeBaseIds: [base.id],
      requestOptions: { signal: new AbortController().signal },
    }),
    question,
  )
  expect(textOf(answer)).toBe('Behind the blue door.')
  const hit = { conceptId: found!.conceptId, content: found!.pageContent, id: expect.any(String) }
  const outputs = answer.parts.flatMap((part) => ('output' in part ? [part.output] : []))
  expect(outputs).toMatchObject([
    expect.stringContaining('No matches'),
    [hit],
    { id: hit.id, totalMatches: 1 },
  ])

  const ask = async (allowedIds: string[] | null) => {
    const search = service.createServerTools(() => allowedIds).find(({ name }) => name === 'kb_search')!
    return search.call({ query: 'boiler', baseIds: [] } as never, { signal: new AbortController().signal })
  }
  expect(JSON.parse((await ask([base.id])) as string)).toMatchObject([hit])
  expect(JSON.parse((await ask([])) as string)).toHaveLength(2)
  expect(await ask(null)).toMatchObject({ isError: true })

  const { results } = await searchKnowledgeBases({
    query: 'boiler',
    document_count: 5,
    knowledge_base_ids: [base.id],
  })
  expect(results).toMatchObject([{ pageContent: found!.pageContent, knowledge_base_name: 'Mine' }])
})
