import { z } from 'zod'

import {
  CreateModelSchema,
  type ImageGenerationSupport,
  type Model,
  ModelCapabilitySchema,
  MODELS_BULK_UPDATE_MAX_ITEMS,
  MODELS_CREATE_MAX_ITEMS,
  MODELS_DELETE_MAX_IDS,
  MODELS_RECONCILE_MAX_ITEMS,
  UniqueModelIdSchema,
  UpdateModelSchema,
} from '../model'
import { answer, type ApiTable, nothing } from './define'
import { oneOrMany } from './oneOrMany'

export const modelApi = {
  '/models': {
    GET: {
      query: z.object({
        providerId: z.string().optional(),
        enabled: z.boolean().optional(),
        capability: ModelCapabilitySchema.optional(),
      }),
      response: answer<Model[]>(),
    },
    POST: {
      body: z.array(CreateModelSchema).min(1).max(MODELS_CREATE_MAX_ITEMS),
      response: answer<Model[]>(),
    },
    PATCH: {
      body: z
        .array(z.strictObject({ uniqueModelId: UniqueModelIdSchema, patch: UpdateModelSchema }))
        .min(1)
        .max(MODELS_BULK_UPDATE_MAX_ITEMS),
      response: answer<Model[]>(),
    },
    DELETE: {
      query: z.object({ ids: oneOrMany(UniqueModelIdSchema, MODELS_DELETE_MAX_IDS) }),
      response: nothing,
    },
  },
  /** The model id is not escaped and may contain "/". */
  '/models/:uniqueModelId*': {
    GET: { response: answer<Model>() },
    PATCH: { body: UpdateModelSchema, response: answer<Model>() },
    DELETE: { response: nothing },
  },
  /** Adds and removes models so that they match the provider's own list; returns all of them. */
  '/providers/:providerId/models:reconcile': {
    POST: {
      body: z.strictObject({
        toAdd: z.array(CreateModelSchema).max(MODELS_RECONCILE_MAX_ITEMS),
        toRemove: z.array(UniqueModelIdSchema).max(MODELS_RECONCILE_MAX_ITEMS),
      }),
      response: answer<Model[]>(),
    },
  },
  /** Models for the ids of a provider's own list. */
  '/providers/:providerId/models:resolve': {
    GET: { query: z.object({ ids: oneOrMany(z.string().min(1)).optional() }), response: answer<Model[]>() },
  },
  '/providers/:providerId/models/:modelId*/image-generation-support': {
    GET: { response: answer<ImageGenerationSupport | undefined>() },
  },
} satisfies ApiTable
