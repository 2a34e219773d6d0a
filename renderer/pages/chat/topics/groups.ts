import type { Assistant } from '@shared/data/assistant'
import type { Group } from '@shared/data/group'
import type { Topic } from '@shared/data/topic'

import {
  compareResourceRecency,
  getResourceTimeBucket,
  type GroupResolver,
  sortRankedResourceItems,
  TIME_BUCKET_LABEL_KEYS,
  TIME_BUCKET_RANKS,
} from '@renderer/components/conversation-list'

export const PINNED_GROUP_ID = 'topic:pinned'
const UNLINKED_GROUP_ID = 'topic:assistant:unknown'
const ASSISTANT_GROUP_PREFIX = 'topic:assistant:'

export const toAssistantGroupId = (assistantId: string): string => ASSISTANT_GROUP_PREFIX + assistantId

/** Undefined for a group that stands for no assistant. */
export const getAssistantIdFromGroup = (groupId: string): string | undefined =>
  groupId.startsWith(ASSISTANT_GROUP_PREFIX) && groupId !== UNLINKED_GROUP_ID
    ? groupId.slice(ASSISTANT_GROUP_PREFIX.length)
    : undefined

const TAG_SECTION_PREFIX = 'topic:tag:'

/** The group of assistants that a section stands for. */
export const getTagFromSection = (sectionId: string): string | undefined =>
  sectionId.startsWith(TAG_SECTION_PREFIX) ? sectionId.slice(TAG_SECTION_PREFIX.length) : undefined

/** The assistants of each group together, those without one last. */
export function sortAssistantsByTag(
  assistants: readonly Assistant[],
  groups: readonly Pick<Group, 'id'>[],
): Assistant[] {
  const ranks = new Map(groups.map(({ id }, index) => [id, index]))
  const rankOf = ({ groupId }: Assistant) => ranks.get(groupId ?? '') ?? groups.length
  return assistants.toSorted((a, b) => rankOf(a) - rankOf(b))
}

/** Puts the assistants of the list below the names of their groups. */
export function createTagSections(
  assistants: readonly Assistant[],
  groups: readonly Pick<Group, 'id' | 'name'>[],
  pinnedIds: readonly string[],
): GroupResolver<Topic> {
  const sections = new Map(
    assistants.flatMap(({ id, groupId }) => {
      const group = groups.find((candidate) => candidate.id === groupId)
      return group ? [[id, { id: TAG_SECTION_PREFIX + group.id, label: group.name }]] : []
    }),
  )
  return ({ id, assistantId }) => (pinnedIds.includes(id) ? null : sections.get(assistantId ?? ''))
}

export interface GroupedTopics {
  ordered: Topic[]
  groupBy: GroupResolver<Topic>
}

interface GroupingOptions {
  topics: readonly Topic[]
  /** In the user's order. */
  pinnedIds: readonly string[]
  t: (key: string) => string
}

/** The pinned topics first, the others by the day on which something last happened in them. */
export function groupTopicsByTime(options: GroupingOptions & { today: number }): GroupedTopics {
  const { t, today } = options
  const bucketOf = ({ updatedAt }: Topic) => getResourceTimeBucket(updatedAt, today)
  return pinnedFirst(options, {
    getRank: (topic) => TIME_BUCKET_RANKS[bucketOf(topic)],
    compare: (a, b) => compareResourceRecency(a.updatedAt, b.updatedAt),
    groupBy(topic) {
      const bucket = bucketOf(topic)
      return { id: `topic:${bucket}`, label: t(TIME_BUCKET_LABEL_KEYS[bucket]) }
    },
  })
}

/** The pinned topics first, the others below their assistants, in the user's order. */
export function groupTopicsByAssistant(
  options: GroupingOptions & { assistants: readonly Assistant[] },
): GroupedTopics {
  const { t, assistants } = options
  const places = new Map(assistants.map(({ id, name }, index) => [id, { name, rank: index + 1 }]))
  const placeOf = ({ assistantId }: Topic) => places.get(assistantId ?? '')
  return pinnedFirst(options, {
    getRank: (topic) => placeOf(topic)?.rank ?? Infinity,
    compare: (a, b) => (a.orderKey < b.orderKey ? -1 : a.orderKey > b.orderKey ? 1 : 0),
    groupBy(topic) {
      const place = placeOf(topic)
      return place
        ? { id: toAssistantGroupId(topic.assistantId!), label: place.name }
        : { id: UNLINKED_GROUP_ID, label: t('chat.topics.group.unknown_assistant') }
    },
  })
}

interface Grouping {
  getRank: (topic: Topic) => number
  compare: (a: Topic, b: Topic) => number
  groupBy: (topic: Topic) => { id: string; label: string }
}

function pinnedFirst({ topics, pinnedIds, t }: GroupingOptions, grouping: Grouping): GroupedTopics {
  const pinned = new Set(pinnedIds)
  const isPinned = ({ id }: Topic) => pinned.has(id)
  const byId = new Map(topics.map((topic) => [topic.id, topic]))
  const inOrderOfPins = pinnedIds.flatMap((id) => byId.get(id) ?? [])
  const others = topics.filter((topic) => !isPinned(topic))
  return {
    ordered: sortRankedResourceItems([...inOrderOfPins, ...others], {
      getRank: (topic) => (isPinned(topic) ? 0 : grouping.getRank(topic)),
      isPinned,
      compareWithinGroup: grouping.compare,
    }),
    groupBy: (topic) =>
      isPinned(topic) ? { id: PINNED_GROUP_ID, label: t('common.pinned') } : grouping.groupBy(topic),
  }
}
