/** The route that shows one conversation. */
export const urlForTopic = (topicId: string): string => `/app/chat?${new URLSearchParams({ topicId })}`

/** The conversation that a route shows; null when it shows something else. */
export function topicOfUrl(url: string): string | null {
  const { pathname, searchParams } = new URL(url, location.origin)
  return pathname === '/app/chat' ? searchParams.get('topicId') : null
}
