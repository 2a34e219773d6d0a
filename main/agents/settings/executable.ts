import { createRequire } from 'node:module'

const SDK = '@anthropic-ai/claude-agent-sdk'

/** The program comes with the SDK, in a package for each system. */
export function resolveClaudeExecutablePath(): string {
  const { platform, arch } = process
  // Some versions of npm install both builds for Linux. That for musl starts on few systems.
  const systems = platform === 'linux' ? [`linux-${arch}`, `linux-${arch}-musl`] : [`${platform}-${arch}`]
  const { resolve } = createRequire(createRequire(import.meta.url).resolve(SDK))
  for (const system of systems) {
    try {
      return resolve(`${SDK}-${system}/claude${platform === 'win32' ? '.exe' : ''}`)
    } catch {
      // It isn't installed; on Linux there are two.
    }
  }
  throw new Error(
    `Claude Code native binary not found for ${platform}-${arch}. Reinstall ${SDK} with its optional dependencies.`,
  )
}
