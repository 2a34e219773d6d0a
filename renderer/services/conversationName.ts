import { dataApiService } from './dataApi/DataApiService'

/** What a topic of "assistants" or a session of "agents" is called now; empty while it has no name. */
export async function readConversationName(app: 'assistants' | 'agents', id: string): Promise<string> {
  const { name } =
    app === 'assistants'
      ? await dataApiService.get('/topics/:topicId', { params: { topicId: id } })
      : await dataApiService.get('/agent-sessions/:sessionId', { params: { sessionId: id } })
  return name.trim()
}
