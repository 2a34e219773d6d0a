import { z } from 'zod'

export * from './catalogTool'
export * from './packageManifest'
export * from './policy'

export const McpServerTypeSchema = z.enum(['stdio', 'sse', 'streamableHttp', 'inMemory'])
export type McpServerType = z.infer<typeof McpServerTypeSchema>

/** Reached by an address, and no program on this computer. */
export const isRemoteMcpType = (type: McpServerType | undefined): boolean =>
  type === 'sse' || type === 'streamableHttp'

/** How a server came into the list. */
const McpInstallSourceSchema = z.enum(['builtin', 'manual', 'protocol', 'unknown'])

const texts = z.array(z.string())
const textMap = z.record(z.string(), z.string())

/** The configuration that a package's documentation proposes. */
export const McpConfigSampleSchema = z.looseObject({
  command: z.string(),
  args: texts,
  env: textMap.optional(),
})

const fields = {
  /** Also the first part of the names of its tools. */
  name: z.string().min(1),
  /** "inMemory" servers run inside the main process. */
  type: McpServerTypeSchema.optional(),
  description: z.string().optional(),
  baseUrl: z.string().optional(),
  command: z.string().optional(),
  /** The package registry that the command installs from. */
  registryUrl: z.string().optional(),
  args: texts.optional(),
  env: textMap.optional(),
  headers: textMap.optional(),
  /** Who offers the server. */
  provider: z.string().optional(),
  providerUrl: z.string().optional(),
  logoUrl: z.string().optional(),
  tags: texts.optional(),
  /** Each sign of progress gives a tool call more time. */
  longRunning: z.boolean().optional(),
  /** Of one tool call, in seconds. */
  timeout: z.number().optional(),
  dxtVersion: z.string().optional(),
  dxtPath: z.string().optional(),
  reference: z.string().optional(),
  searchKey: z.string().optional(),
  configSample: McpConfigSampleSchema.optional(),
  disabledTools: texts.optional(),
  /** Calls of these tools always ask the user. */
  disabledAutoApproveTools: texts.optional(),
  /** It can't run before the user has filled in what its configuration leaves open. */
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
  /** Switched on: it is connected, and chats and agents get its tools. */
  isActive: z.boolean(),
  createdAt: z.iso.datetime().optional(),
  updatedAt: z.iso.datetime().optional(),
})
export type McpServerRecord = z.infer<typeof McpServerRecordSchema>

export const CreateMcpServerSchema = z.strictObject({ ...fields, isActive: z.boolean().optional() })
export type CreateMcpServer = z.infer<typeof CreateMcpServerSchema>

/** A field that is given without a value is cleared. */
export const UpdateMcpServerSchema = CreateMcpServerSchema.partial()
export type UpdateMcpServer = z.infer<typeof UpdateMcpServerSchema>
