import { isMac } from '../../core/platform'

/**
 * What an agent may run unasked, as far as the places allow it that are named there. What these tables don't know asks the
 * person.
 *
 * Each row: programs, their short options as getopt takes them (":" takes a value, "*" is any), their long ones. Left out is
 * whatever runs programs, reads the names of files from a file or a pipe, or writes.
 */
const LOOKING = readTable(`
cal cat cmp column comm df dirname expand fmt fold free groups id locale nl: *
nproc od paste pr pwd readlink realpath rev seq sleep tac true false tsort tput type: *
uname unexpand uptime which whoami basename: *
base64: dDi:w:b:
arch cd help man ip ifconfig md5sum sha1sum sha256sum:
hostname: fsidIA
head tail: cnqvf0-9 lines bytes
wc: clmwL
sort: bdfghiMnrRuVzk:t: reverse unique key
uniq: cdDiuf:s:w: count
cut: b:c:d:f:s output-delimiter
tr: cCds
hexdump: Cbcdoxvn:s:
strings: an:t:
diff: abBcCeiNpqrstTuUwWy0-9 brief unified color suppress-common-lines
file: biLk mime-type
stat: c:f:Lxt format
ls: a-zA-Z0-9 all color time-style sort full-time group-directories-first
tree: adfhipsDCFL:I: dirsfirst gitignore du
du: abcd:hkmsx max-depth exclude
grep egrep fgrep: abA:B:C:cEe:FGhHiIlLm:noPqrRsvwxzZ0-9 include exclude exclude-dir color context max-count line-number
rg: A:B:C:cE:e:Fg:HhiIj:lLm:NnopPqSsT:t:UuvVwx files hidden no-ignore glob iglob type type-list count max-count max-depth context sort color no-heading no-filename json stats
fd: HIsigFapt:e:d:E: hidden no-ignore type extension max-depth exclude
jq: rcnseSaCMj raw-output compact-output arg
sed: nErs
date: uIRd:
test: fdeszrwxLhn
ps: efauxl
pgrep: aflnuxiv
lsof: i:nPts:p:
netstat ss: tulnpars
node: v
python python3: V
docker: aqnf: format filter tail
git: a-eg-wzABDEIJKNPW0-9C:G:L:M:S:U: abbrev abbrev-commit abbrev-ref all always author before branch branches cached check color color-words contains count date decorate deleted diff-algorithm diff-filter dirty exact-match exclude-standard exit-code find-renames first-parent follow format full-history function-context get get-all get-regexp git-dir graph grep heads ignore-all-space ignore-case ignore-space-change ignored is-inside-work-tree left-right line-number list long max-count merge-base merged merges minimal modified name-only name-status no-abbrev no-color no-decorate no-ext-diff no-index no-merged no-merges no-patch no-renames no-textconv numstat oneline others patch patience pickaxe-regex points-at porcelain pretty quiet raw refs remotes reverse short shortstat show-current show-toplevel since skip sort stage staged stat summary symbolic-full-name tags topo-order type unified until untracked untracked-files verbose verify walk-reflogs word-diff
`)

/** Its options are whole words. */
const FIND =
  /^-(?:\d.*|i?name|i?path|i?regex|regextype|type|maxdepth|mindepth|not|o|or|a|and|prune|print0?|printf|ls|newer|[acm]time|[acm]min|size|empty|perm|[ugo]*\+[rwx]+)$/

/** Where files may be edited. */
const EDITING = readTable(`
mkdir: pm:
touch cp rmdir:
sed: nErsi
`)

/** A single dash is what comes through the pipe. */
export const isOption = (word: string): boolean => /^-./s.test(word)

/** Whatever begins with a dash is a text for them, too. */
const SAYING = /^(?:echo|expr|numfmt|printf)$/

/** Whether a program only looks, or edits, with these words. Nothing where that isn't known. */
export function judgeProgram(program: string, words: readonly string[]): 'looks' | 'edits' | undefined {
  if (CHECKS[program]?.(words) === false) return undefined
  if (SAYING.test(program)) return 'looks'
  const searched = findSearched(program, words)
  const options = words.filter((word, index) => isOption(word) && index !== searched)
  if (program === 'find') return options.every((option) => FIND.test(option)) ? 'looks' : undefined
  if (LOOKING.get(program)?.(options)) return 'looks'
  return EDITING.get(program)?.(options) ? 'edits' : undefined
}

/** What options alone don't tell. */
const CHECKS: Readonly<Record<string, (words: readonly string[]) => boolean>> = {
  // On a Mac it runs what follows.
  arch: (words) => words.length === 0,
  cd: ([folder = '', ...more]) => /^[^-+]/.test(folder) && more.length === 0,
  docker: ([command = '']) => /^(?:ps|images|logs)$/.test(command),
  git: ([command = '', ...words]) => GIT.test(command) && (GIT_WORDS[command]?.test(words.join(' ')) ?? true),
  ifconfig: (words) => words.length < 2,
  ip: (words) => words.every((word) => /^(?:a|addr|address|l|link|r|route|show)$/.test(word)),
  // These tell of the surroundings of this program, where there are keys, or read other files.
  jq: (words) => !words.some((word) => /(?<![.\w"])(?:env|ENV|import|include|modulemeta)\b/.test(word)),
  // A page of the manual can take in other files.
  man: (words) => words.every((word) => /^\w[\w.-]*$/.test(word)),
  hostname: (words) => words.every(isOption),
  node: isAboutItself,
  // Some shells calculate what is to be a number, and that can run a program.
  printf: (words) =>
    /^(?:[^%]|%%|%-?\d*(?:\.\d+)?[sb])*$/.test(words.find((word) => word !== '--') ?? '') &&
    words[0] !== '-v',
  // Among the options of one family, "e" shows the surroundings of other programs, and it may take one for the other.
  ps: (words) => /^(?:-[efl]+|-?[afluxw]+(?: -?[afluxw]+)*|)$/.test(words.join(' ')),
  python: isAboutItself,
  python3: isAboutItself,
  // On a Mac, "-i" takes the script for the name of a copy, and the file for the script.
  sed: (words) =>
    PLAIN_SED.test(words.find((word) => !isOption(word)) ?? '') &&
    !(isMac && words.some((word) => /^-\w*i/.test(word))),
  // What stands in such a file it takes for options.
  strings: (words) => !words.some((word) => word.startsWith('@')),
  // It writes into the second.
  uniq: (words) => !words.includes('--') && words.filter((word) => !isOption(word)).length < 2,
  test: (words) => words.every((word) => !word.startsWith('-') || word.length === 2),
}

const GIT =
  /^(?:status|log|diff|show|blame|grep|branch|tag|remote|stash|describe|reflog|shortlog|config|worktree|merge-base|for-each-ref|cat-file|ls-files|ls-tree|rev-parse|rev-list)$/
/** What follows, where a command does more than look. */
const GIT_WORDS: Readonly<Record<string, RegExp>> = {
  // Other settings of the person can be keys.
  config: /^--get(?:-all)? (?:branch|core|init|pull|push|remote|user)\./,
  reflog: /^(?!delete|drop|expire|write)/,
  remote: /^(?:-v|--verbose)?$/,
  stash: /^(?:list|show)\b/,
  worktree: /^list\b/,
}

/** Prints lines, or replaces words. */
const PLAIN_SED =
  /^(?:(?:\d+(?:,\d+)?p;?)+|s([/|#,:])(?:\\[^\n]|(?!\1)[^\\\n])*\1(?:\\[^\n]|(?!\1)[^\\\n])*\1[gIip\d]*)$/

/** Otherwise they run what they are given. */
function isAboutItself(words: readonly string[]): boolean {
  return words.length === 1 && isOption(words[0]!)
}

// ---- places ------------------------------------------------------------------------------------------------

const TEXTS =
  /^(?:echo|printf|expr|numfmt|tr|seq|which|type|basename|dirname|ps|pgrep|docker|help|man|ip|date)$/

const LONGEST_PATH = 4096

/** All that a program could take for the name of a file or folder. */
export function listPlaces(program: string, words: readonly string[]): string[] {
  if (TEXTS.test(program)) return []
  const searched = findSearched(program, words)
  return words
    .flatMap((word, index) => {
      if (index === searched) return []
      const values = [...word.matchAll(/=/g)].map((sign) => word.slice(sign.index + 1))
      // Behind any letter its value can begin.
      const attached = /^-[^-]/.test(word)
        ? Array.from(word.slice(2), (_, letter) => word.slice(letter + 2))
        : []
      return [word, ...values, ...attached]
    })
    .filter((word) => word !== '' && word.length <= LONGEST_PATH && !(program === 'cut' && word === '/'))
}

/** Where "grep" and "rg" are told what to look for, which may look like a place or an option. */
function findSearched(program: string, words: readonly string[]): number {
  const flags = program === 'rg' ? 'niIlcwHosvF' : 'nriIlcwHhosvEF'
  if (!/^(?:[ef]?grep|rg)$/.test(program) || words.some((word) => /^-[^-]*e|^--files/.test(word))) return -1
  for (const [index, word] of words.entries()) {
    const before = words[index - 1] ?? '-'
    if (word === '--') return new RegExp(`^-[${flags}]*$`).test(before) ? index + 1 : -1
    const isCount = /^\d+$/.test(word) && new RegExp(`^-[${flags}]*[ABm]$`).test(before)
    // That option may itself be what the one before it is told.
    if (isCount && !new RegExp(`^(?:-[${flags}]*|--[\\w-]+=.*|[^-].*)$`, 's').test(words[index - 2] ?? '-'))
      return -1
    if (!isOption(word) && !isCount) return index
  }
  return -1
}

/** Whether it reads what links lead to in the folders that it is given, or also in the present one. */
export function followsLinks(program: string, words: readonly string[]): 'given' | 'all' | undefined {
  // It compares the files of two folders.
  if (program === 'diff') return 'given'
  return words.some((word) => FOLLOWING[program]?.test(word)) ? 'all' : undefined
}

const FOLLOWING: Readonly<Record<string, RegExp>> = {
  egrep: /^-[^-]*R/,
  fgrep: /^-[^-]*R/,
  grep: /^-[^-]*R/,
  ls: /^-[^-]*L/,
  rg: /^-[^-]*L/,
}

// ---- reading the tables -------------------------------------------------------------------------------------

type KnowsOptions = (options: readonly string[]) => boolean

function readTable(text: string): Map<string, KnowsOptions> {
  return new Map(
    text
      .trim()
      .split('\n')
      .flatMap((row) => {
        const [, programs, listed] = /^([^:]+):(.*)$/.exec(row)!
        const [short = '', ...long] = listed!.trim().split(' ')
        const letters = [...short.matchAll(/(\w(?:-\w)?)(:?)/g)]
        const list = (sign: string) =>
          letters.flatMap(([, letter, taking]) => (taking === sign ? letter! : [])).join('')
        const known = short === '*' ? /^-[^-]/ : new RegExp(`^-[${list('')}]*(?:[${list(':')}].*)?$`, 's')
        const knows: KnowsOptions = (options) =>
          options.every((option) =>
            option.startsWith('--')
              ? /^--(?:help|version)?$/.test(option) || long.includes(option.slice(2).split('=', 1)[0]!)
              : known.test(option),
          )
        return programs!.split(' ').map((program) => [program, knows] as const)
      }),
  )
}
