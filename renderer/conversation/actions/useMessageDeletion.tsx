import type { Message } from '@shared/data/message'
import { useMemo, useState } from 'react'

import { Checkbox, type ConfirmProps, popup } from '@renderer/components/kit'
import type { DeleteMessages } from '@renderer/components/message-list'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { tellFailure } from '@renderer/services/tellFailure'

import { getTopicBranch } from '../tree/TopicBranch'
import { refreshTopic } from './refreshTopic'
import { useTopicBranchActions } from './useTopicBranchActions'

/**
 * Deletes messages of a topic. What follows one of them moves up to what is before it. Where it stands beside other
 * versions of itself, that would hide those: there it goes with all that hangs on it, and the reader sees the next one.
 */
export function useMessageDeletion(topicId: string): DeleteMessages {
  const invalidate = useInvalidateCache()
  const { setActiveBranch } = useTopicBranchActions(topicId)
  return useMemo(
    () =>
      tellingWhetherGone(async (messageIds, { asksFirst }) => {
        const plan = await planDeletion(topicId, messageIds)
        const consent = await askToDelete(plan, asksFirst)
        if (!consent) return false
        if (plan.nextVersionId) await setActiveBranch(plan.nextVersionId)
        if (consent.takesAnswer) {
          await dataApiService.delete('/messages/:id/reply-group', { params: { id: plan.onlyAnswerId! } })
        }
        const goneIds = new Set<string>()
        for (const id of messageIds) {
          if (goneIds.has(id)) continue
          const query = { cascade: plan.versionIds.includes(id) }
          const { deletedIds } = await dataApiService.delete('/messages/:id', { params: { id }, query })
          deletedIds.forEach((gone) => goneIds.add(gone))
        }
        await refreshTopic(topicId, invalidate)
        return true
      }),
    [topicId, invalidate, setActiveBranch],
  )
}

/** A failure is told to the person. */
export const tellingWhetherGone =
  (remove: DeleteMessages): DeleteMessages =>
  async (...deletion) => {
    try {
      return await remove(...deletion)
    } catch (error) {
      tellFailure(error, 'chat.message.actions.failed')
      return false
    }
  }

interface Deletion {
  messageIds: readonly string[]
  /** Those that leave other versions of themselves behind. */
  versionIds: readonly string[]
  /** All that hangs on these versions and wasn't chosen. */
  followerCount: number
  /** Where the conversation goes on when it leads through one of them. */
  nextVersionId: string | undefined
  /** Of an only question: its answer would stay without it. */
  onlyAnswerId: string | undefined
  /** Not even a question and its answer, which are one thing to the reader. */
  isSmall: boolean
}

async function planDeletion(topicId: string, messageIds: readonly string[]): Promise<Deletion> {
  const { items } = getTopicBranch(topicId).view
  const places = items.flatMap(({ message, siblingsGroup = [] }) => {
    const versions = [message, ...siblingsGroup]
    const chosen = versions.filter(({ id }) => messageIds.includes(id))
    const left = versions.filter((version) => !chosen.includes(version))
    return chosen.length > 0 ? [{ message, chosen, left }] : []
  })
  const versionIds = places.flatMap(({ chosen, left }) => (left.length > 0 ? chosen.map(({ id }) => id) : []))
  const below = await Promise.all(
    versionIds.map((id) => dataApiService.get('/messages/:id/descendants', { params: { id } })),
  )
  const followerCount = new Set(below.flat().filter((id) => !messageIds.includes(id))).size
  const leaving = places.find(({ message, chosen, left }) => left.length > 0 && chosen.includes(message))
  const [first] = places
  const isQuestion = messageIds.length === 1 && first?.message.role === 'user'
  const answer = items.find(({ message }) => message.parentId === first?.message.id)?.message
  return {
    messageIds,
    versionIds,
    followerCount,
    nextVersionId: leaving && findNearest(leaving.message, leaving.left)?.id,
    onlyAnswerId:
      isQuestion && versionIds.length === 0 && answer?.role === 'assistant' ? answer.id : undefined,
    isSmall: followerCount <= (isQuestion ? 1 : 0),
  }
}

/** What the same model said, if it said more than this, and of that the last one before it. */
function findNearest(message: Message, versions: readonly Message[]): Message | undefined {
  const own = versions.filter(({ modelId }) => modelId === message.modelId)
  const candidates = (own.length > 0 ? own : versions).toSorted((a, b) =>
    a.createdAt < b.createdAt ? -1 : 1,
  )
  return candidates.findLast(({ createdAt }) => createdAt <= message.createdAt) ?? candidates[0]
}

async function askToDelete(
  { messageIds, versionIds, followerCount, onlyAnswerId, isSmall }: Deletion,
  asksFirst: boolean,
): Promise<{ takesAnswer: boolean } | undefined> {
  const consent = { takesAnswer: false }
  if (!asksFirst && isSmall) return consent
  const isVersion = versionIds.length > 0 && followerCount > 0
  const followers = { count: followerCount }
  const isSure = await confirmDeletion(messageIds.length, {
    ...(isVersion &&
      (messageIds.length > 1
        ? { content: i18n.t('chat.message.actions.delete_followers', followers) }
        : { title: i18n.t('chat.message.actions.delete_version_confirm', followers) })),
    ...(onlyAnswerId && {
      content: <AnswerChoice onChange={(isTaken) => (consent.takesAnswer = isTaken)} />,
    }),
  })
  return isSure ? consent : undefined
}

export const confirmDeletion = (count: number, more?: Pick<ConfirmProps, 'title' | 'content'>) =>
  popup.confirmDeletion({
    title:
      count > 1
        ? i18n.t('chat.message.actions.delete_selected_confirm', { count })
        : i18n.t('chat.message.actions.delete_confirm'),
    ...more,
  })

function AnswerChoice({ onChange }: { onChange: (isTaken: boolean) => void }) {
  const [isChecked, setIsChecked] = useState(false)
  return (
    <label className="flex items-center gap-2">
      <Checkbox
        checked={isChecked}
        onCheckedChange={(next) => {
          setIsChecked(next === true)
          onChange(next === true)
        }}
      />
      {i18n.t('chat.message.actions.delete_answer_too')}
    </label>
  )
}
