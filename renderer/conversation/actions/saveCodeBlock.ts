import type { MessagePart } from '@shared/data/message'

import { toast } from '@renderer/components/kit'
import { updateCodeBlock } from '@renderer/components/message/markdown/source/codeBlocks'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

import { editMessage, type MessageStore } from './editMessage'

interface EditedCodeBlock {
  /** Names the part of the message. */
  msgBlockId: string
  codeBlockId: string
  newContent: string
}

/**
 * Writes code that the user has changed back into its message, and answers whether it is stored. Everything around it stays
 * as it is.
 */
export async function saveCodeBlock(
  { msgBlockId, codeBlockId, newContent }: EditedCodeBlock,
  store: MessageStore,
): Promise<boolean> {
  try {
    const [, messageId, index] = /^(.*)-part-(\d+)$/.exec(msgBlockId) ?? []
    if (!messageId) throw new Error(`No part of a message: ${msgBlockId}`)
    const save = (parts: MessagePart[]) => {
      const part = parts[Number(index)]
      if (part?.type === 'data-code') {
        return parts.with(Number(index), { ...part, data: { ...part.data, content: newContent } })
      }
      if (part?.type !== 'text') throw new Error(`Not a text: ${msgBlockId}`)
      return parts.with(Number(index), { ...part, text: updateCodeBlock(part.text, codeBlockId, newContent) })
    }
    await editMessage(messageId, save, store)
    toast.success(i18n.t('code_block.edit.save.success'))
    return true
  } catch (error) {
    tellFailure(error, 'code_block.edit.save.failed.label', 'Failed to save code block:')
    return false
  }
}
