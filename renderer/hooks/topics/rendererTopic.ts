import type { Topic } from '@shared/data/topic'

/** What a conversation of the message views belongs to; an agent session is shown through a topic record too. */
export const TopicType = { Chat: 'chat', Session: 'session' } as const
export type TopicType = (typeof TopicType)[keyof typeof TopicType]

/** A topic as pages hand it around. */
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
