interface Launch {
  command: string
  args: string[]
  env?: Record<string, string>
}

/** Manifest of an MCP package, which describes the server in it. */
export interface McpPackageManifest {
  name: string
  display_name?: string
  version: string
  description?: string
  author?: { name?: string; url?: string }
  homepage?: string
  documentation?: string
  icon?: string
  keywords?: string[]
  server: { mcp_config: Launch & { platform_overrides?: Record<string, Partial<Launch>> } }
  /** Settings that the user has to fill in, by the names under which `mcp_config` refers to them. */
  user_config?: Record<
    string,
    {
      title?: string
      description?: string
      required?: boolean
      /** The value is a list, such as several folders. */
      multiple?: boolean
      default?: unknown
    }
  >
}
