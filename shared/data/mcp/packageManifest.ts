interface Launch {
  command: string
  args: string[]
  env?: Record<string, string>
}

/** What a package tells about the server in it. */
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
  /** What the person has to fill in, by the names that the launch refers to. */
  user_config?: Record<
    string,
    {
      title?: string
      description?: string
      required?: boolean
      /** It is a list, such as several folders. */
      multiple?: boolean
      default?: unknown
    }
  >
}
