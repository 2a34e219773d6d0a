import { z } from 'zod'

import type { Model } from '../model'
import {
  ApiKeyEntrySchema,
  ApiKeyInputSchema,
  type ApiKeyEntry,
  type AuthConfig,
  CreateProviderSchema,
  type EndpointConfigs,
  type Provider,
  UpdateProviderSchema,
} from '../provider'
import { answer, type ApiTable, nothing } from './define'
import { oneOrMany } from './oneOrMany'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

const enabledFilter = z.object({ enabled: z.boolean().optional() })

export const providerApi = {
  '/providers': {
    GET: { query: enabledFilter, response: answer<Provider[]>() },
    POST: { body: CreateProviderSchema, response: answer<Provider>() },
  },
  '/providers/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/providers/:providerId': {
    GET: { response: answer<Provider>() },
    PATCH: { body: UpdateProviderSchema, response: answer<Provider>() },
    DELETE: { response: nothing },
  },
  '/providers/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
  /** The only endpoint that returns API keys in clear, for the page that edits them. */
  '/providers/:providerId/api-keys': {
    GET: { query: enabledFilter, response: answer<{ keys: ApiKeyEntry[] }>() },
    POST: {
      body: z.object({ key: z.string().min(1), label: z.string().optional() }),
      response: answer<Provider>(),
    },
    PUT: { body: z.object({ keys: z.array(ApiKeyInputSchema) }), response: answer<Provider>() },
  },
  '/providers/:providerId/api-keys/:keyId': {
    PATCH: { body: ApiKeyEntrySchema.omit({ id: true }).partial(), response: answer<Provider>() },
    DELETE: { response: answer<Provider>() },
  },
  /** Authentication settings, without the tokens of a sign-in. */
  '/providers/:providerId/auth-config': { GET: { response: answer<AuthConfig | null>() } },
  /** Default values as shipped; `fields` may be "endpointConfigs" and "models". */
  '/providers/:providerId/preset': {
    GET: {
      query: z.object({ fields: oneOrMany(z.string()).optional() }),
      response: answer<{ endpointConfigs?: EndpointConfigs | null; models?: Model[] }>(),
    },
  },
} satisfies ApiTable
