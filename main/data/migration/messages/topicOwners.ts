import { isRecord } from '@shared/utils/isRecord'

import { generateOrderKeySequenceBetween } from '../../db/orderKeys'
import { readList } from '../legacyValues'
import type { MigrationSources } from '../sources/types'

type LegacyRecord = Record<string, unknown>

/** The messages of a topic lay in one place, its name and all else in the list of its assistant. */
interface TopicOwner {
  assistant: LegacyRecord
  topic: LegacyRecord
  /** In the lists of all assistants. */
  place: number
}

/** By the topic's id. Of two assistants that list the same one, the first has it. */
export function findTopicOwners(old: MigrationSources): Map<unknown, TopicOwner> {
  const owners = new Map<unknown, TopicOwner>()
  for (const assistant of [...readList(old.find('assistants')), old.find('defaultAssistant')]) {
    if (!isRecord(assistant)) continue
    for (const topic of readList(assistant.topics)) {
      if (!isRecord(topic) || !topic.id || owners.has(topic.id)) continue
      owners.set(topic.id, { assistant, topic, place: owners.size })
    }
  }
  return owners
}

export interface ListedTopic {
  owner: TopicOwner | undefined
  /** When something last happened there. */
  time: number
}

/**
 * Order keys for the one list that today has all topics: the newest first, but those of an assistant stay as the person has
 * arranged them.
 */
export function orderTopics(topics: readonly ListedTopic[]): string[] {
  const placed: { topic: ListedTopic; time: number }[] = []
  for (const listed of Map.groupBy(topics, ({ owner }) => owner?.assistant).values()) {
    const times = listed.map(({ time }) => time).sort((a, b) => b - a)
    const arranged = listed.toSorted((a, b) =>
      a.owner && b.owner ? a.owner.place - b.owner.place : b.time - a.time,
    )
    placed.push(...arranged.map((topic, index) => ({ topic, time: times[index]! })))
  }
  placed.sort((a, b) => b.time - a.time)
  const keys = generateOrderKeySequenceBetween(undefined, undefined, topics.length)
  const keyOf = new Map(placed.map(({ topic }, index) => [topic, keys[index]!]))
  return topics.map((topic) => keyOf.get(topic)!)
}
