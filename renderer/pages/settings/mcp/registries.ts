/** Where commands such as `npx` and `uvx` may get the packages that they run; the first is what they take by themselves. */
interface PackageRegistry {
  name: string
  url: string
}

const NPM: readonly PackageRegistry[] = [
  { name: 'npm', url: 'https://registry.npmjs.org' },
  { name: 'npmmirror', url: 'https://registry.npmmirror.com' },
]
const PYTHON: readonly PackageRegistry[] = [
  { name: 'PyPI', url: 'https://pypi.org/simple' },
  { name: 'TUNA', url: 'https://pypi.tuna.tsinghua.edu.cn/simple' },
]

/** Nothing for a command that installs nothing. */
export function registryForCommand(command: string): readonly PackageRegistry[] | undefined {
  const name = command
    .trim()
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\.(?:cmd|exe)$/i, '')
  if (/^(?:npx|npm|bunx?|pnpx?|pnpm|yarn)$/.test(name)) return NPM
  return /^(?:uvx?|pipx?)$/.test(name) ? PYTHON : undefined
}
