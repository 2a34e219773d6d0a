import { z } from 'zod'

import { EndpointTypeSchema } from '../model/endpointType'
import { SERVER_TOOL } from './serverTools'

export const EndpointConfigSchema = z.object({
  /** Address from the preset or the user. */
  baseUrl: z.string().optional(),
  /** Address used instead, when the user has changed the main endpoint's address but not this one. Never stored. */
  movedUrl: z.string().optional(),
  /** Addresses of the provider's lists of models, by kind of model. */
  modelsApiUrls: z.record(z.string(), z.string()).optional(),
  /** SDK adapter for this endpoint. */
  adapterFamily: z.string().optional(),
})
export type EndpointConfig = z.infer<typeof EndpointConfigSchema>

const EndpointConfigsSchema = z.partialRecord(EndpointTypeSchema, EndpointConfigSchema)
export type EndpointConfigs = z.infer<typeof EndpointConfigsSchema>

export const ApiKeyEntrySchema = z.object({
  id: z.string().min(1),
  key: z.string(),
  label: z.string().optional(),
  isEnabled: z.boolean(),
})
export type ApiKeyEntry = z.infer<typeof ApiKeyEntrySchema>

/** How requests are authenticated when an API key alone is not enough. */
const AuthConfigSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('api-key') }),
  z.object({ type: z.literal('api-key-aws'), region: z.string() }),
  z.object({
    type: z.literal('iam-aws'),
    region: z.string(),
    accessKeyId: z.string().optional(),
    secretAccessKey: z.string().optional(),
  }),
  z.object({
    type: z.literal('iam-gcp'),
    project: z.string(),
    location: z.string(),
    /** A service account; in its file the members are called private_key and client_email. */
    credentials: z.record(z.string(), z.string()).optional(),
  }),
  z.object({ type: z.literal('iam-azure'), apiVersion: z.string() }),
  z.object({
    type: z.literal('oauth'),
    clientId: z.string(),
    accessToken: z.string().optional(),
    refreshToken: z.string().optional(),
    accountId: z.string().optional(),
    expiresAt: z.number().optional(),
  }),
])
export type AuthConfig = z.infer<typeof AuthConfigSchema>

export const ApiFeaturesSchema = z.object({
  arrayContent: z.boolean(),
  streamOptions: z.boolean(),
  developerRole: z.boolean(),
  serviceTier: z.boolean(),
  verbosity: z.boolean(),
  /** Whether the cost that the provider reports with an answer can be trusted. */
  reportsActualCost: z.boolean(),
})
export type ApiFeatures = z.infer<typeof ApiFeaturesSchema>

export const ProviderSettingsSchema = z.object({
  /** Minutes that a local server keeps a model loaded. */
  keepAliveTime: z.number().nonnegative().optional(),
  serviceTier: z.string().optional(),
  verbosity: z.string().optional(),
  summaryText: z.string().optional(),
  rateLimit: z.number().nonnegative().optional(),
  apiVersion: z.string().optional(),
  extraHeaders: z.record(z.string(), z.string()).optional(),
  notes: z.string().optional(),
  cacheControl: z
    .object({
      enabled: z.boolean(),
      tokenThreshold: z.number(),
      cacheSystemMessage: z.boolean().optional(),
      cacheLastNMessages: z.number().optional(),
    })
    .optional(),
})
export type ProviderSettings = z.infer<typeof ProviderSettingsSchema>

const ServerToolSchema = z.object({
  kind: z.enum(SERVER_TOOL),
  /** Makers of the models that can use the tool; absent: all. */
  vendors: z.array(z.string()).optional(),
  endpoints: z.array(EndpointTypeSchema).optional(),
  /** "eligible": only models that support the tool. */
  modelScope: z.enum(['all-chat', 'eligible']),
})
export type ServerTool = z.infer<typeof ServerToolSchema>
export type ServerToolKind = ServerTool['kind']

/** Facts about a provider from its preset, which users can't change. */
export const ProviderDisplayMetadataSchema = z.object({
  description: z.string().optional(),
  websites: z
    .object({
      official: z.string().optional(),
      apiKey: z.string().optional(),
      docs: z.string().optional(),
      models: z.string().optional(),
    })
    .optional(),
  /** "registry": the shipped catalogue is the model list, nothing is fetched. */
  modelListSource: z.enum(['api', 'registry']).optional(),
  authMethods: z.array(z.enum(['api-key', 'iam', 'oauth', 'external-cli'])).optional(),
  authOptional: z.boolean().optional(),
  serverTools: z.array(ServerToolSchema).optional(),
  reportedCostCurrency: z.string().optional(),
  fastMode: z.object({ transport: z.string() }).optional(),
})

/** A configured provider: the stored record merged with its preset. It never contains API keys. */
const ProviderSchema = ProviderDisplayMetadataSchema.extend({
  id: z.string(),
  /** Absent for a provider that the user added. */
  presetProviderId: z.string().optional(),
  name: z.string(),
  /** Key of a built-in logo. An uploaded one has its address in `logoSrc` instead. */
  logo: z.string().optional(),
  logoSrc: z.string().optional(),
  endpointConfigs: EndpointConfigsSchema.optional(),
  defaultChatEndpoint: EndpointTypeSchema.optional(),
  apiKeys: z.array(ApiKeyEntrySchema.omit({ key: true })),
  authType: z.enum(['api-key', 'api-key-aws', 'iam-aws', 'iam-gcp', 'iam-azure', 'oauth']),
  serverTools: z.array(ServerToolSchema),
  apiFeatures: ApiFeaturesSchema,
  settings: ProviderSettingsSchema,
  isEnabled: z.boolean(),
})
export type Provider = z.infer<typeof ProviderSchema>

export const LogoInputSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('file'), fileId: z.string() }),
  z.object({ kind: z.literal('key'), key: z.string() }),
  z.object({ kind: z.literal('default') }),
])
export type LogoInput = z.infer<typeof LogoInputSchema>

/** An entry that is sent back without its key keeps the stored one. */
export const ApiKeyInputSchema = ApiKeyEntrySchema.partial({ key: true })
export type ApiKeyInput = z.infer<typeof ApiKeyInputSchema>

const writableFields = {
  logo: LogoInputSchema.optional(),
  endpointConfigs: EndpointConfigsSchema.optional(),
  defaultChatEndpoint: EndpointTypeSchema.optional(),
  authConfig: AuthConfigSchema.optional(),
  apiFeatures: ApiFeaturesSchema.partial().optional(),
  providerSettings: ProviderSettingsSchema.optional(),
}

export const CreateProviderSchema = z.object({
  /** Part of paths and of unique model ids, so it can't contain their separators. */
  providerId: z
    .string()
    .min(1)
    .refine((id) => !/::|\//.test(id), 'must not contain "::" or "/"'),
  name: z.string().min(1),
  presetProviderId: z.string().min(1).optional(),
  apiKeys: z.array(ApiKeyEntrySchema).optional(),
  ...writableFields,
})
export type CreateProviderDto = z.infer<typeof CreateProviderSchema>

export const UpdateProviderSchema = z.object({
  name: z.string().min(1).optional(),
  isEnabled: z.boolean().optional(),
  ...writableFields,
})
export type UpdateProviderDto = z.infer<typeof UpdateProviderSchema>

/** How a request was authenticated: enough to group usage by API key, never the key itself. */
export type CredentialReceipt =
  | { attribution: 'explicit' | 'matched'; id: string; label?: string; masked: string }
  | { attribution: 'auth'; method: string }
  | { attribution: 'unknown' }
