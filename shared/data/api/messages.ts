import { z } from 'zod'

import {
  ActiveNodeStrategySchema,
  type BranchMessagesPage,
  CreateMessageSchema,
  type DeletedMessages,
  type Message,
  MessageDataSchema,
  type MessageTree,
  UpdateMessageSchema,
} from '../message'
import { answer, type ApiTable } from './define'

export const messageApi = {
  '/topics/:topicId/tree': {
    GET: {
      query: z.object({
        /** Shows only what lies below this message. */
        rootId: z.string().optional(),
        /** The message that counts as the active one. */
        nodeId: z.string().optional(),
        /** How many levels of the side branches are shown; -1, the default, shows them whole. */
        depth: z.int().min(-1).optional(),
      }),
      response: answer<MessageTree>(),
    },
  },
  '/topics/:topicId/messages': {
    GET: {
      query: z.object({
        /** The last message of the branch; absent: the topic's active node. */
        nodeId: z.string().optional(),
        cursor: z.string().optional(),
        limit: z.int().positive().optional(),
        includeSiblings: z.boolean().optional(),
        /** Large outputs of tools stay behind; see toolOutput.ts. */
        deferToolOutputs: z.boolean().optional(),
      }),
      response: answer<BranchMessagesPage>(),
    },
    POST: { body: CreateMessageSchema, response: answer<Message>() },
    DELETE: { response: answer<{ deletedIds: string[] }>() },
  },
  /** From the first message through `nodeId` to the newest end below it. */
  '/topics/:topicId/path': {
    GET: { query: z.object({ nodeId: z.string() }), response: answer<Message[]>() },
  },
  '/messages/:id': {
    GET: { response: answer<Message>() },
    PATCH: { body: UpdateMessageSchema, response: answer<Message>() },
    DELETE: {
      query: z.object({
        /** Deletes what lies below too; otherwise it moves up to the parent. */
        cascade: z.boolean().default(false),
        activeNodeStrategy: ActiveNodeStrategySchema.default('parent'),
        /** Refuses a message that the user has written in meanwhile. */
        awaitingInputOnly: z.boolean().default(false),
      }),
      response: answer<DeletedMessages>(),
    },
  },
  /** The ids of all that hangs on a message, on every branch. */
  '/messages/:id/descendants': { GET: { response: answer<string[]>() } },
  /** An alternative to a message, such as an edited question. */
  '/messages/:id/siblings': { POST: { body: MessageDataSchema, response: answer<Message>() } },
  /** An empty user message below an answer, where the user is going to write. */
  '/messages/:id/branches': {
    POST: { body: z.object({ activate: z.boolean().default(true) }), response: answer<Message>() },
  },
  '/messages/:id/reply-group': { DELETE: { response: answer<DeletedMessages>() } },
} satisfies ApiTable
