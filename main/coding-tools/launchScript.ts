/** What a terminal is to run. The variables may hold keys. */
export interface Launch {
  program: string
  args?: readonly string[]
  directory: string
  env: Readonly<Record<string, string>>
  /** What stands in the terminal when the program has failed, before a key closes it. */
  failureText: string
}

const isVariable = (name: string): boolean => /^[A-Za-z_]\w*$/.test(name)

/** Its first line removes it, while the shell goes on reading: keys lie on the disk only until the terminal is there. */
export function toShellScript(file: string, launch: Launch): string {
  const { program, args = [], directory, env, failureText } = launch
  const quote = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
  return [
    `rm -f -- ${quote(file)}`,
    // Settings of the person's own mise would mix with ours.
    `for name in $(env | sed -n 's/^\\(MISE_[A-Za-z0-9_]*\\)=.*/\\1/p'); do unset "$name"; done`,
    ...Object.entries(env)
      .filter(([name]) => isVariable(name))
      .map(([name, value]) => `export ${name}=${quote(value)}`),
    `cd -- ${quote(directory)} && ${[program, ...args].map(quote).join(' ')}`,
    'case $? in 0 | 130) exit ;; esac', // 130: the person has pressed Ctrl+C.
    `printf '\\n%s ' ${quote(failureText)}`,
    'read -r answer',
    '',
  ].join('\n')
}

/** Not for the command interpreter: no value with a line break reaches a program through it. */
export function toPowerShellScript(file: string, launch: Launch): string {
  const { program, args = [], directory, env, failureText } = launch
  // Typographic quotes end a text there as well.
  const quote = (text: string) => `'${text.replaceAll(/['‘’‚‛]/g, '$&$&')}'`
  return [
    // Windows reads files without this mark in the code page of the system.
    `\uFEFFRemove-Item -LiteralPath ${quote(file)}`,
    'Get-ChildItem Env:MISE_* | Remove-Item',
    ...Object.entries(env)
      .filter(([name]) => isVariable(name))
      .map(([name, value]) => `$env:${name} = ${quote(value)}`),
    `Set-Location -LiteralPath ${quote(directory)}`,
    `& ${[program, ...args].map(quote).join(' ')}`,
    `if ($LASTEXITCODE -ne 0) { Read-Host ${quote(failureText)} }`,
    '',
  ].join('\r\n')
}
