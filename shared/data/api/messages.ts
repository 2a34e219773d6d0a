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
        /** Returns only the tree below this message. */
        rootId: z.string().optional(),
        /** Message that counts as the active one. */
        nodeId: z.string().optional(),
        /** How many levels of the side branches are returned; -1, the default, returns all. */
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
        /** Sends placeholders instead of large tool outputs; see toolOutput.ts. */
        deferToolOutputs: z.boolean().optional(),
      }),
      response: answer<BranchMessagesPage>(),
    },
    POST: { body: CreateMessageSchema, response: answer<Message>() },
    DELETE: { response: answer<{ deletedIds: string[] }>() },
  },
  /** Messages from the first one through `nodeId` to the newest leaf below it. */
  '/topics/:topicId/path': {
    GET: { query: z.object({ nodeId: z.string() }), response: answer<Message[]>() },
  },
  '/messages/:id': {
    GET: { response: answer<Message>() },
    PATCH: { body: UpdateMessageSchema, response: answer<Message>() },
    DELETE: {
      query: z.object({
        /** Deletes the messages below too; otherwise they move up to the parent. */
        cascade: z.boolean().default(false),
        activeNodeStrategy: ActiveNodeStrategySchema.default('parent'),
        /** Refuses to delete a message in which the user has written meanwhile. */
        awaitingInputOnly: z.boolean().default(false),
      }),
      response: answer<DeletedMessages>(),
    },
  },
  /** Ids of all messages below a message, on every branch. */
  '/messages/:id/descendants': { GET: { response: answer<string[]>() } },
  /** Adds an alternative to a message, such as an edited question. */
  '/messages/:id/siblings': { POST: { body: MessageDataSchema, response: answer<Message>() } },
  /** Adds an empty user message below an answer, for the user to write in. */
  '/messages/:id/branches': {
    POST: { body: z.object({ activate: z.boolean().default(true) }), response: answer<Message>() },
  },
  '/messages/:id/reply-group': { DELETE: { response: answer<DeletedMessages>() } },
} satisfies ApiTable
