/** Variables by which something else runs than was asked for, in most programs that find them. */
const DXT_ENV_DENYLIST: ReadonlySet<string> = new Set([
  'PATH',
  'SHELL',
  'COMSPEC',
  'LD_PRELOAD',
  'LD_LIBRARY_PATH',
  'LD_AUDIT',
  'NODE_OPTIONS',
  'PYTHONSTARTUP',
  'PYTHONHOME',
  'BASH_ENV',
  'ENV',
  'PERL5OPT',
  'RUBYOPT',
  'JAVA_TOOL_OPTIONS',
])

export function changesWhatRuns(name: string): boolean {
  const plain = name.toUpperCase()
  return DXT_ENV_DENYLIST.has(plain) || /^(?:DYLD_|BASH_FUNC_)/.test(plain)
}
