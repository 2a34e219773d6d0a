import type { Topic } from '@shared/data/topic'

/** Kind of a conversation in the message views: a chat, or an agent session, which also has a topic object there. */
export const TopicType = { Chat: 'chat', Session: 'session' } as const
export type TopicType = (typeof TopicType)[keyof typeof TopicType]

/** A topic in the form that pages use. */
export interface RendererTopic extends Omit<Topic, 'name'> {
  name: string
  /** Absent: a chat. */
  type?: TopicType
  /** Always empty: messages are read on their own. */
  messages: never[]
  /** Always false: pins are read on their own. */
  pinned: false
}

export const mapApiTopicToRendererTopic = (topic: Topic): RendererTopic => ({
  ...topic,
  name: topic.name ?? '',
  messages: [],
  pinned: false,
})
