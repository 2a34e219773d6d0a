/** The address of one conversation, and what it says of it. */
export interface ConversationRoute {
  urlForKey: (key: string) => string
  keyFromUrl: (url: string) => string | undefined
}

function conversationRoute(path: string, keyName: string): ConversationRoute {
  return {
    urlForKey: (key) => `${path}?${new URLSearchParams({ [keyName]: key })}`,
    keyFromUrl(url) {
      const { pathname, searchParams } = new URL(url, 'http://page')
      return pathname === path ? searchParams.get(keyName) || undefined : undefined
    },
  }
}

/** By the app of the sidebar that holds the conversations. */
export const conversationRoutes = {
  assistants: conversationRoute('/app/chat', 'topicId'),
  agents: conversationRoute('/app/agents', 'sessionId'),
}

export const urlForTopic = conversationRoutes.assistants.urlForKey

/** Shows one conversation alone, without the list of the others. */
export function isMessageOnlyConversationUrl(url: string): boolean {
  const parsed = URL.parse(url, 'http://page')
  return (
    parsed?.searchParams.get('view') === 'message' &&
    Object.values(conversationRoutes).some(({ keyFromUrl }) => keyFromUrl(url))
  )
}
