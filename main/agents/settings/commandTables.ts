/**
 * What commands are about to do, judged by their text alone, quoted parts included: `bash -c "rm -r x"` removes, too.
 * Rather one question too many than a lost file.
 */

type Table = readonly (readonly [reason: string, ...patterns: RegExp[]])[]

const GLOBAL = /(?:^|\s)(?:-g|--global)(?:\s|$)/

// ---- git, which takes options before its command --------------------------------------------------------

const QUOTED = String.raw`(?:"[^"\r\n]*"|'[^'\r\n]*')(?=\s)`
// Each in one way alone: many that can be read in two ways would take for ever.
const ARGUMENT = String.raw`(?:${QUOTED}|(?!${QUOTED})[^\s;&|]+)`
const GIT_OPTION = [
  String.raw`(?:-C|-c|--exec-path|--git-dir|--work-tree|--namespace|--super-prefix|--config-env)\s+${ARGUMENT}`,
  `(?:--exec-path|--git-dir|--work-tree|--namespace|--super-prefix|--config-env|--list-cmds|--attr-source)=${ARGUMENT}`,
  '-p|--paginate|--no-pager|--bare|--no-replace-objects|--literal-pathspecs|--no-literal-pathspecs',
  '--glob-pathspecs|--noglob-pathspecs|--icase-pathspecs|--no-optional-locks|--no-lazy-fetch|--no-advice',
].join('|')
const GIT_LOSS = [
  String.raw`clean\b`,
  String.raw`reset\s+--hard\b`,
  String.raw`checkout\s+(?:(?:[^\s;&|]+)\s+)?--(?:\s|$)`,
  String.raw`checkout\s+\.(?:[\\/][^\s;&|]*)?(?:\s|$)`,
  String.raw`(?:checkout|switch)\b[^\r\n;&|]*(?:--discard-changes|--force|-f)(?:\s|$)`,
  String.raw`restore\b`,
  String.raw`branch\s+-D\b`,
  String.raw`stash\s+(?:drop|clear)\b`,
].join('|')

// ---- what the built-in assistant never does --------------------------------------------------------------

const DESTRUCTIVE: Table = [
  ['permanent file deletion', /\b(?:rm|unlink|shred|srm)\b/i],
  ['permanent Windows file deletion', /\b(?:remove-item|clear-content|del|erase|rd|rmdir)\b/i],
  [
    'scripted permanent file deletion',
    /\b(?:shutil\.rmtree|os\.(?:remove|unlink|rmdir)|fs\.(?:rm|unlink|rmdir)(?:sync)?)\b/i,
  ],
  ['recursive find deletion', /\bfind\b[\s\S]*\s-delete(?:\s|$)/i],
  [
    'disk formatting or wiping',
    /\b(?:mkfs(?:\.[a-z0-9]+)?|wipefs|fdisk|cfdisk|sfdisk|diskpart|format-volume|clear-disk|initialize-disk)\b|\bformat\s+[a-z]:|\bdd\b[\s\S]*\bof=\/dev\/|\bdiskutil\s+(?:eraseDisk|eraseVolume|partitionDisk)\b/i,
  ],
  [
    'discarding version-control data',
    new RegExp(String.raw`\bgit(?:\s+(?:${GIT_OPTION}))*\s+(?:${GIT_LOSS})`, 'i'),
  ],
  [
    'destructive database operation',
    /\b(?:drop\s+(?:database|schema|table)|truncate\s+table|delete\s+from)\b/i,
  ],
  [
    'destructive infrastructure operation',
    /\b(?:terraform\s+destroy|kubectl\s+delete|helm\s+uninstall)\b|\bdocker\b[\s\S]*\b(?:prune|rmi?)\b|\b(?:aws|gcloud|az)\b[\s\S]*\b(?:delete|destroy|remove)\b/i,
  ],
  [
    'system shutdown or service destruction',
    /\b(?:shutdown|reboot|poweroff|halt)\b|\bsystemctl\s+(?:disable|mask)\b|\blaunchctl\s+(?:unload|remove)\b|\bsc(?:\.exe)?\s+delete\b|\breg(?:\.exe)?\s+delete\b/i,
  ],
  [
    'security-log or shell-history erasure',
    /\b(?:wevtutil\s+cl|history\s+-c|clear-history|journalctl\b[\s\S]*--vacuum)\b/i,
  ],
  ['a process-exhaustion payload', /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;?\s*:/],
]

// ---- what no agent does, since it would change the tools of all others --------------------------------------

const GLOBAL_INSTALLS: Table = [
  ['global JS package install (-g/--global)', /\b(?:npm|pnpm|yarn|bun)\b/, /\b(?:install|i|add)\b/, GLOBAL],
  ['yarn global add', /\byarn\s+global\s+add\b/],
  ['uv tool install (persistent global tool — use `uvx` for one-off runs)', /\buv\s+tool\s+install\b/],
  ['pipx install (global)', /\bpipx\s+install\b/],
  [
    'global pip install (--user/--system/--break-system-packages)',
    /\bpip3?\s+install\b/,
    /(?:^|\s)(?:--user|--system|--break-system-packages)(?:\s|$)/,
  ],
  ['uv pip install --system', /\buv\s+pip\s+install\b/, /(?:^|\s)--system(?:\s|$)/],
  [
    'direct mise mutation (use cli_search / cli_install)',
    /\bmise\s+(?:(?:use|install|uninstall|remove|rm|prune|upgrade|update|reshim|trust|untrust)\b|plugins?\s+(?:install|uninstall|update)\b|settings?\s+(?:set|unset)\b)/,
  ],
  ['cargo install (persistent user tool)', /\bcargo\s+install\b/],
  ['go install (persistent user tool)', /\bgo\s+install\b/],
  ['gem install (persistent user tool)', /\bgem\s+install\b/],
  ['system package-manager install', /\b(?:brew|apt(?:-get)?|dnf|yum)\s+install\b/],
  ['dotnet tool install --global', /\bdotnet\s+tool\s+install\b/, GLOBAL],
]

const FORM_SUBMISSION =
  /(?:^|[\s;&|])(?:"[^"\r\n]*lark-cli"|'[^'\r\n]*lark-cli'|[^\s;&|]*lark-cli)\s+base\s+\+form-submit(?:\s|$)/i

export const detectDestructiveAssistantCommand = (command: string) => findReason(DESTRUCTIVE, command)

export const detectGlobalInstall = (command: string) => findReason(GLOBAL_INSTALLS, command)

export const isLarkFormSubmissionCommand = (command: string): boolean => FORM_SUBMISSION.test(command)

/** By what tools are called: "delete_file", "removeRecord". What moves things to the trash is none of them. */
export const isPermanentDeletionToolName = (toolName: string): boolean =>
  /(?:^|__|[-_])(?:delete|remove|unlink|erase|destroy|purge|wipe|drop)(?=$|[-_A-Z])/.test(toolName)

const findReason = (table: Table, command: string): string | undefined =>
  table.find(([, ...patterns]) => patterns.every((pattern) => pattern.test(command)))?.[0]
