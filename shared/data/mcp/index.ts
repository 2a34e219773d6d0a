import { z } from 'zod'

export * from './catalogTool'
export * from './packageManifest'
export * from './policy'

export const McpServerTypeSchema = z.enum(['stdio', 'sse', 'streamableHttp', 'inMemory'])
export type McpServerType = z.infer<typeof McpServerTypeSchema>

/** Whether the server is reached over the network instead of running on this computer. */
export const isRemoteMcpType = (type: McpServerType | undefined): boolean =>
  type === 'sse' || type === 'streamableHttp'

/** How a server came into the list. */
const McpInstallSourceSchema = z.enum(['builtin', 'manual', 'protocol', 'unknown'])

const texts = z.array(z.string())
const textMap = z.record(z.string(), z.string())

/** Example configuration from a package's documentation. */
export const McpConfigSampleSchema = z.looseObject({
  command: z.string(),
  args: texts,
  env: textMap.optional(),
})

const fields = {
  /** Name of the server; tool names begin with it. */
  name: z.string().min(1),
  /** "inMemory" servers run inside the main process. */
  type: McpServerTypeSchema.optional(),
  description: z.string().optional(),
  baseUrl: z.string().optional(),
  command: z.string().optional(),
  /** Package registry from which the command installs. */
  registryUrl: z.string().optional(),
  args: texts.optional(),
  env: textMap.optional(),
  headers: textMap.optional(),
  /** Vendor of the server. */
  provider: z.string().optional(),
  providerUrl: z.string().optional(),
  logoUrl: z.string().optional(),
  tags: texts.optional(),
  /** Whether each progress notification extends the timeout of a tool call. */
  longRunning: z.boolean().optional(),
  /** Timeout of a tool call in seconds. */
  timeout: z.number().optional(),
  dxtVersion: z.string().optional(),
  dxtPath: z.string().optional(),
  reference: z.string().optional(),
  searchKey: z.string().optional(),
  configSample: McpConfigSampleSchema.optional(),
  disabledTools: texts.optional(),
  /** Tools whose calls always need the user's approval. */
  disabledAutoApproveTools: texts.optional(),
  /** The server can't run until the user has completed its configuration. */
  shouldConfig: z.boolean().optional(),
  sortOrder: z.number().optional(),
  installSource: McpInstallSourceSchema.optional(),
  isTrusted: z.boolean().optional(),
  /** Milliseconds since 1970, like `installedAt`. */
  trustedAt: z.number().optional(),
  installedAt: z.number().optional(),
}

const McpServerRecordSchema = z.strictObject({
  id: z.uuidv4(),
  ...fields,
  /** Whether the server is enabled: it is connected, and chats and agents get its tools. */
  isActive: z.boolean(),
  createdAt: z.iso.datetime().optional(),
  updatedAt: z.iso.datetime().optional(),
})
export type McpServerRecord = z.infer<typeof McpServerRecordSchema>

export const CreateMcpServerSchema = z.strictObject({ ...fields, isActive: z.boolean().optional() })
export type CreateMcpServer = z.infer<typeof CreateMcpServerSchema>

/** A field that is present without a value is cleared. */
export const UpdateMcpServerSchema = CreateMcpServerSchema.partial()
export type UpdateMcpServer = z.infer<typeof UpdateMcpServerSchema>
